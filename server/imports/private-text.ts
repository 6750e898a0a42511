const PRIVATE_TEXT =
  /[a-z]:[\\/]|\\\\|\/(?:users|home|private|tmp|var)\/|https?:\/\/|token|cookie|authorization|api[_-]?key/i;

/** Whether a text may tell where the user's files lie or how to get at an account. Such a text is dropped as a whole. */
export function holdsPrivateData(text: string): boolean {
  return PRIVATE_TEXT.test(text);
}

/** What the system says of a failure, without the paths that Node adds: with them, no record would keep the text. */
export function failureReason({ message, syscall }: NodeJS.ErrnoException): string {
  return syscall ? message.split(`, ${syscall}`)[0]! : message;
}

/** For checks that collect what is wrong: the message, or nothing when all is well. */
export function problemUnless(isGood: boolean, message: string): string[] {
  return isGood ? [] : [message];
}

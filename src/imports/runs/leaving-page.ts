/** How many pieces of work would be lost with the page. */
let worksInHand = 0;

/** Has the browser ask before the page is left, until the returned function is called. */
export function askBeforeLeaving(): () => void {
  let isDone = false;
  if (worksInHand++ === 0) window.addEventListener("beforeunload", ask);
  return () => {
    if (isDone) return;
    isDone = true;
    if (--worksInHand === 0) window.removeEventListener("beforeunload", ask);
  };
}

function ask(event: BeforeUnloadEvent): void {
  event.preventDefault();
}

/** Lets the user drop files on an element, which stays while its content is drawn anew. */
export function takeDroppedFiles(target: HTMLElement, take: (files: File[]) => void): void {
  target.ondragover = (event) => {
    if (!event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    target.classList.add("dragover");
  };
  target.ondragleave = ({ relatedTarget }) => {
    if (!target.contains(relatedTarget as Node | null)) target.classList.remove("dragover");
  };
  target.ondrop = (event) => {
    target.classList.remove("dragover");
    const dropped = [...(event.dataTransfer?.files ?? [])];
    if (dropped.length === 0) return;
    event.preventDefault();
    take(dropped);
  };
}

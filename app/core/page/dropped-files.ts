/** Makes an element a place to drop files on; it is marked while one is held over it. */
export function takeDropped(place: HTMLElement, take: (files: File[]) => unknown): void {
  const hold = (drag: DragEvent, isOver: boolean): void => {
    if (!drag.dataTransfer?.types.includes('Files')) return;
    drag.preventDefault();
    place.classList.toggle('takes-file', isOver);
  };
  place.ondragover = (drag) => hold(drag, true);
  place.ondragleave = (drag) => hold(drag, false);
  place.ondrop = (drag) => {
    hold(drag, false);
    const files = [...(drag.dataTransfer?.files ?? [])];
    if (files.length) void take(files);
  };
}

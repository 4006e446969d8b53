import { on } from '#core/page/handlers.ts';

function fileIn(drag: DragEvent): boolean {
  return drag.dataTransfer?.types.includes('Files') ?? false;
}

async function importFile(type: string, file: File): Promise<void> {
  await on.goPanel('upload');
  on.setUploadEntity(type);
  const chosen = Object.assign(document.createElement('input'), { type: 'file' });
  const files = new DataTransfer();
  files.items.add(file);
  chosen.files = files.files;
  on.handleUploadFile(chosen);
}

/** A spreadsheet that is dropped on a list is imported into it. */
export function takeDroppedFiles(place: HTMLElement, type: string): void {
  const hold = (drag: DragEvent, isOver: boolean): void => {
    if (!fileIn(drag)) return;
    drag.preventDefault();
    place.classList.toggle('takes-file', isOver);
  };
  place.addEventListener('dragover', (drag) => hold(drag, true));
  place.addEventListener('dragleave', (drag) => hold(drag, false));
  place.addEventListener('drop', (drag) => {
    hold(drag, false);
    const file = drag.dataTransfer?.files[0];
    if (file) void importFile(type, file);
  });
}

import { handOver } from '#core/page/download.ts';
import { csvCell, systemMark } from '#book/records/shared/sheet-files.ts';
import { destinations } from './destinations.ts';
import { upload } from './state.ts';

/** A file with every field of the type as a column, and one empty row, as spreadsheets on this system open it. */
export function downloadTemplate(): void {
  const names = destinations(upload._uploadEntity);
  const mark = systemMark();
  const text = `\uFEFF${names.map((name) => csvCell(name, mark)).join(mark)}\n${mark.repeat(names.length - 1)}\n`;
  handOver(`upload_${upload._uploadEntity}_template.csv`, new Blob([text], { type: 'text/csv' }));
}

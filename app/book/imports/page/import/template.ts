import { handOver } from '#core/page/download.ts';
import { csvCell } from '#book/records/shared/sheet-files.ts';
import { destinations } from './destinations.ts';
import { upload } from './state.ts';

/** A file with every field of the type as a column, and one empty row. */
export function downloadTemplate(): void {
  const names = destinations(upload._uploadEntity);
  const text = `${names.map((name) => csvCell(name)).join(',')}\n${','.repeat(names.length - 1)}\n`;
  handOver(`upload_${upload._uploadEntity}_template.csv`, new Blob([text], { type: 'text/csv' }));
}

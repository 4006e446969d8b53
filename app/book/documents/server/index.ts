import { provide, type ServerFeature } from '#core/server/feature.ts';
import { documentsCard } from './ai-card.ts';
import { answerEdits } from './documents/edit-document.ts';
import { answerFiling, file, fileInFolder } from './documents/file-document.ts';
import { documentFiling, pdfPrinter } from './door.ts';
import { makePdfPrinter } from './pdf/printer.ts';
import { answerFiles } from './record-files.ts';

export const documents: ServerFeature = {
  services: [
    provide(pdfPrinter, makePdfPrinter),
    provide(documentFiling, (app) => ({
      file: (...given) => file(app, ...given),
      fileInFolder: (...given) => fileInFolder(app, ...given),
    })),
  ],
  routes: [...answerFiles, ...answerFiling, ...answerEdits],
  tables: { indexed: { document: ['entityId'] } },
  cardContracts: { documents: documentsCard },
};

import { provide, type ServerFeature } from '#core/server/feature.ts';
import { pdfPrinter } from './door.ts';
import { makePdfPrinter } from './pdf/printer.ts';
import { answerFiles } from './record-files.ts';

export const resources: ServerFeature = {
  services: [provide(pdfPrinter, makePdfPrinter)],
  routes: answerFiles,
};

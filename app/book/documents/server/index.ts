import { existsSync } from 'node:fs';
import { parse } from 'node:path';
import type { App } from '#core/server/app.ts';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { Reply } from '#core/server/reply.ts';
import { _zvAttMetaOf } from '#mail/mailbox/shared/slim-files.ts';
import { documentsCard } from './ai-card.ts';
import { answerEdits } from './documents/edit-document.ts';
import { answerFiling } from './documents/file-document.ts';
import { eraseFiles, filesOfRecords } from './documents/every-file.ts';
import { _docPlace, _docRecordFor, fileBytes, sourceAt, takeOver, whyNotTaken } from './documents/filing.ts';
import { followRecord } from './documents/follow-records.ts';
import { answerLists, heavyFields } from './documents/list-documents.ts';
import { fileMoves, giveBack, makeFileMoves, remove } from './documents/moving.ts';
import { _shareMaterializeDocNode } from './documents/shared-document.ts';
import { documentFolders, filesOnDisk, findFile, makeFilesOnDisk } from './documents/stored-file.ts';
import { answerSuggestions } from './documents/suggest.ts';
import { documentFiling, pagePicture, pdfPrinter, textExtraction, type DocumentFiling } from './door.ts';
import { answerText } from './extraction/answer-text.ts';
import { extractionQueue, makeExtractionQueue, makeTextExtraction, readWaiting } from './extraction/extraction.ts';
import { answerFilesPage } from './files/answer-files.ts';
import { answerExpenses } from './files/expenses.ts';
import { answerFolders, folderNamed } from './files/folders.ts';
import { allFiles, makeAllFiles } from './files/groups.ts';
import { answerRoster } from './files/roster.ts';
import { browserPicture } from './pdf/browser-print.ts';
import { makePdfPrinter } from './pdf/printer.ts';
import { answerFiles } from './record-files.ts';
import { answerVault } from './vault/answer-vault.ts';
import { makeVaultRoot, vaultRoot } from './vault/root.ts';
import { _vaultSafe } from './vault/tree.ts';
import { answerWeb } from './web/answer-web.ts';
import { makeWebReader, webReader } from './web/web-reader.ts';

/** A report that is made again on one day is "… 2.pdf": nothing else tells the two apart in the list of their folder. */
async function freeName({ store }: App, entityId: string, filename: string): Promise<string> {
  const { name, ext } = parse(_vaultSafe(filename));
  let free = name + ext;
  for (let count = 2; (await store.find('document', { entityId, filename: free })).length; count++) free = `${name} ${count}${ext}`;
  return free;
}

function makeDocumentFiling(app: App): DocumentFiling {
  return {
    file: fileBytes.bind(null, app),
    async fileInFolder(name, filename, mimeType, bytes) {
      const { folder } = await folderNamed(app, name, 'system');
      const free = await freeName(app, folder.id, filename);
      return fileBytes(app, { entityType: 'folder', entityId: folder.id, filename: free, mimeType }, bytes);
    },
    takeOver: takeOver.bind(null, app),
    whyNotLoose: async (path) => whyNotTaken[await sourceAt(app, path)],
    giveBack: giveBack.bind(null, app),
    _docPlace: (entityType, entityId, filename, mimeType) => _docPlace(app, { entityType, entityId, filename, mimeType }),
    _docRecordFor: _docRecordFor.bind(null, app),
    _shareMaterializeDocNode: (node, roomId) => _shareMaterializeDocNode(app, node, roomId),
    pathOf: (docId) => findFile(app, docId).then((file) => (file instanceof Reply ? null : file.path)),
    remove: remove.bind(null, app),
    folderNamed: folderNamed.bind(null, app),
  };
}

export const documents: ServerFeature = {
  services: [
    provide(documentFiling, makeDocumentFiling),
    provide(textExtraction, makeTextExtraction),
    provide(extractionQueue, makeExtractionQueue),
    provide(fileMoves, makeFileMoves),
    provide(filesOnDisk, makeFilesOnDisk),
    provide(vaultRoot, makeVaultRoot),
    provide(allFiles, makeAllFiles),
    provide(webReader, makeWebReader),
    provide(pdfPrinter, makePdfPrinter),
    provide(pagePicture, () => (address, size) => browserPicture(address, size)),
  ],
  routes: [
    answerFiling,
    answerLists,
    answerEdits,
    answerText,
    answerSuggestions,
    answerVault,
    answerFiles,
    answerFilesPage,
    answerFolders,
    answerExpenses,
    answerWeb,
    answerRoster,
  ].flat(),
  tables: {
    indexed: { document: ['entityId', 'companyId', 'emailId', 'absPath'], mail_receipt: ['docId', 'entityId'] },
    heavy: { document: heavyFields },
  },
  config: { fromPage: ({ vaultRoot: _root, vaultFormerRoots: _former, ...others }) => others },
  cardContracts: { documents: documentsCard },
  filesOfRecords,
  foldersOfFiles(app) {
    const [root = '', ...others] = documentFolders(app);
    return [root, ...others.filter((folder) => existsSync(folder))];
  },
  erase: eraseFiles,
  wiping: { before: (app, tables) => tables.includes('document') && eraseFiles(app) },
  beforeWrite({ table, record }) {
    // Lists of files read this alone; the sync gives it to the mail that it brings.
    if (table === 'email_send' && Array.isArray(record['attachments']) && record['attachments'].length)
      record['attMeta'] = _zvAttMetaOf(record['attachments']);
  },
  onWrite: followRecord,
  start(app) {
    app.after('documents that were never read', 20_000, () => readWaiting(app));
  },
};

import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerSupport, docsSearch, loadDocsSearch, makeDocumentation } from './answers.ts';
import { documentation, supportLog } from './door.ts';
import { answerLibrary } from './library.ts';
import { _supportLogTail } from './log-tail.ts';
import { answerTickets, takeMakerEmail } from './tickets.ts';

export const help: ServerFeature = {
  tables: { quiet: ['support_kb', 'support_ticket'] },
  services: [
    provide(supportLog, ({ dataDir }) => ({ _supportLogTail: (lines) => _supportLogTail(dataDir, lines) })),
    provide(docsSearch, loadDocsSearch),
    provide(documentation, makeDocumentation),
  ],
  platformNews: takeMakerEmail,
  routes: [answerSupport, ...answerLibrary, ...answerTickets],
};

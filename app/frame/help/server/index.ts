import { provide, type ServerFeature } from '#core/server/feature.ts';
import { supportLog } from './door.ts';
import { _supportLogTail } from './log-tail.ts';

export const help: ServerFeature = {
  services: [provide(supportLog, ({ dataDir }) => ({ _supportLogTail: (lines) => _supportLogTail(dataDir, lines) }))],
};

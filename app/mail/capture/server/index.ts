import { mintedKey } from '#core/server/config/minted.ts';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerCapture, stagedClips } from './answer-capture.ts';
import { answerClipsPage } from './clips-page.ts';
import { answerClips } from './clips.ts';
import { makeCompanyScan } from './discovery/company-scan.ts';
import { discovery } from './door.ts';
import { answerMailClips } from './mail-clips.ts';
import { answerMailLeads } from './mail-leads.ts';
import { answerLists } from './selection/list.ts';
import { answerInstall, refreshMacService } from './selection/mac-service.ts';
import { answerPending } from './selection/pending.ts';
import { answerReading } from './selection/read.ts';
import { makeStagedClips } from './staged-clips.ts';

export const capture: ServerFeature = {
  services: [provide(stagedClips, makeStagedClips), provide(discovery, (app) => ({ scan: () => makeCompanyScan(app) }))],
  routes: [
    ...answerCapture,
    answerClips,
    ...answerClipsPage,
    ...answerMailClips,
    ...answerMailLeads,
    ...answerPending,
    ...answerReading,
    ...answerLists,
    answerInstall,
  ],
  tables: { heavy: { clip: ['text'] } },
  wiping: { along: { company: ['clip'] } },
  config: { secrets: ['clipToken', 'captureToken'], mintedOnce: ['clipToken', 'captureToken'] },
  start(app) {
    app.config.whenOpen(() => mintedKey(app.config, 'clipToken', 24));
    app.config.whenOpen(() => refreshMacService(app));
  },
};

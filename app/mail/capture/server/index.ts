import { mintedKey } from '#core/server/config/minted.ts';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerCapture, stagedClips } from './answer-capture.ts';
import { answerClipsPage } from './clips-page.ts';
import { answerClips } from './clips.ts';
import { makeCompanyScan } from './discovery/company-scan.ts';
import { discovery } from './door.ts';
import { answerMailClips } from './mail-clips.ts';
import { answerMailLeads } from './mail-leads.ts';
import { makeStagedClips } from './staged-clips.ts';

export const capture: ServerFeature = {
  services: [provide(stagedClips, makeStagedClips), provide(discovery, (app) => ({ scan: () => makeCompanyScan(app) }))],
  routes: [...answerCapture, answerClips, ...answerClipsPage, ...answerMailClips, ...answerMailLeads],
  tables: { heavy: { clip: ['text'] } },
  config: { secrets: ['clipToken'], mintedOnce: ['clipToken'] },
  start(app) {
    app.config.whenOpen(() => mintedKey(app.config, 'clipToken', 24));
  },
};

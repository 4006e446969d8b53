import type { ServerFeature } from '#core/server/feature.ts';
import { draftRoutes, followAddress } from './drafts.ts';
import { localFileRoutes } from './local-files.ts';
import { writingRoutes } from './writing.ts';
import { answerOrgLogo } from './org-logo.ts';

export const composer: ServerFeature = {
  routes: [answerOrgLogo, ...draftRoutes, ...localFileRoutes, ...writingRoutes],
  tables: { indexed: { email_send: ['status'] } },
  onWrite: followAddress,
};

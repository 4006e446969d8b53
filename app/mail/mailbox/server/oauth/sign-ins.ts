import type { App } from '#core/server/app.ts';
import type { Answered } from '#core/server/feature.ts';
import type { CrmSignIns, Tokens } from '../door.ts';
import { gmailToken } from '../gmail/sign-in.ts';
import { googleRoutes } from './google-sign-in.ts';
import { _gmApiMailReady, _googleToken } from './google-token.ts';
import { microsoftRoutes } from './microsoft-sign-in.ts';
import { _graphToken, makeDynamicsToken } from './microsoft-token.ts';
import { salesforceRoutes } from './salesforce-sign-in.ts';
import { _sfApi, _sfToken } from './salesforce.ts';

export function makeTokens(app: App): Tokens {
  return {
    _gmApiMailReady,
    _googleToken: (refused) => _googleToken(app, refused),
    gmailToken: () => gmailToken(app),
    _graphToken: () => _graphToken(app),
  };
}

export function makeCrmSignIns(app: App): CrmSignIns {
  return { _dynToken: makeDynamicsToken(app), _sfToken: (force) => _sfToken(app, force), _sfApi: (path) => _sfApi(app, path) };
}

export const signInRoutes: Answered[] = [...googleRoutes, ...microsoftRoutes, ...salesforceRoutes];

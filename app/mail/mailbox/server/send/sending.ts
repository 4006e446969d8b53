import type { App } from '#core/server/app.ts';
import type { Answered } from '#core/server/feature.ts';
import { knownServer } from '../../shared/providers.ts';
import type { Sending } from '../door.ts';
import { tellFeatures } from '../hooks.ts';
import { _graphTeamsMeeting } from '../graph/teams-meeting.ts';
import { _smtpTestGmail, loginTestRoute } from './login-test.ts';
import { _sendEmailDirect, asFile, leavesFrom } from './send-direct.ts';
import { _resolveSendMethod } from './send-method.ts';
import { _smtpSend } from './smtp.ts';
import { sendRoutes } from './send-route.ts';

export function makeSending(app: App): Sending {
  return {
    _resolveSendMethod,
    leavesFrom,
    _sendEmailDirect: (config, message) => _sendEmailDirect(app, config, message),
    asFile,
    draftSent: (id) => tellFeatures(app, (hooks) => hooks.onDraftSent?.(id, app)),
    draftDiscarded: (id) => tellFeatures(app, (hooks) => hooks.onDraftDiscarded?.(id, app)),
    async _smtpSendGmail({ email, appPassword }, message) {
      const server = knownServer(app.loadConfig(), 'gmail', 'smtp');
      if (!server) return { ok: false, error: 'Gmail has no address in the settings.' };
      return _smtpSend({ ...server, user: email, pass: appPassword }, message);
    },
    _smtpTestGmail: (email, appPassword) => _smtpTestGmail(app, email, appPassword),
    _graphTeamsMeeting: (meeting) => _graphTeamsMeeting(app, meeting),
  };
}

export const sendingRoutes: Answered[] = [...sendRoutes, loginTestRoute];

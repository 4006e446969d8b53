import { provide, type ServerFeature } from '#core/server/feature.ts';
import { makeAllMail } from './all-mail.ts';
import { allMail, mailFiling } from './door.ts';
import { makeMailContexts } from './filing/context.ts';
import { makeResolveMemo } from './filing/resolve-memo.ts';

export const mail: ServerFeature = {
  services: [
    provide(allMail, makeAllMail),
    provide(mailFiling, (app) => ({ ...makeMailContexts(app), _mailResolveCompanyMemo: makeResolveMemo(app.log) })),
  ],
  tables: {
    heavy: {
      email: ['body', 'html', 'plainAll', 'dsnText', 'attachments'],
      email_send: ['body', 'bodyText', 'text', 'html', 'bodyHtml', 'attachments'],
    },
  },
  config: {
    secrets: [
      'gmailAppPassword',
      'extraInboxes[].appPassword',
      'companyEmail.appPassword',
      'gmail.clientSecret',
      'gmail.refreshToken',
      'gmail.accessToken',
      'googleClientSecret',
      'outlookClientSecret',
    ],
    withheld: ['googleOAuth', 'outlookOAuth'],
    defaults: (config) => ({ emailDelivery: config.emailDelivery || 'file' }),
    forPage: (config) => ({ outlookAccount: config.outlookOAuth?.account ?? '' }),
  },
};

import type { ServerFeature } from '#core/server/feature.ts';

export const mail: ServerFeature = {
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

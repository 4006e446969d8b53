import type { SignIn } from '#mail/shared/config.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    hubspotToken: string;
    sfClientId: string;
    sfClientSecret: string;
    sfOAuth: SignIn & { instanceUrl?: string };
    dynOAuth: SignIn;
    pipelineCrmToken: string;
    pipelineCrmAppKey: string;
    apolloApiKey: string;
    censusApiKey: string;
    /** The secret of the database that exports are pushed to. */
    exportFirebaseAuth: string;
  }
}

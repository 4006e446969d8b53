import type { SignIn } from '#mail/mailbox/shared/config.ts';
import type { FieldPair, SalesforceObject } from './salesforce-fields.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    hubspotToken: string;
    sfClientId: string;
    sfClientSecret: string;
    /** The user's own choice of fields; an object without a list uses the default one. */
    sfFieldMap: Partial<Record<SalesforceObject, Partial<FieldPair>[]>>;
    sfOAuth: SignIn & { instanceUrl?: string; username?: string };
    dynOAuth: SignIn & { account?: string };
    pipelineCrmToken: string;
    pipelineCrmAppKey: string;
    apolloApiKey: string;
    censusApiKey: string;
    /** The secret of the database that exports are pushed to. */
    exportFirebaseAuth: string;
  }
}

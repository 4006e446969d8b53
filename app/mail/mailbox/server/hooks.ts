import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { MailHooks } from './door.ts';

/** Tells each feature in turn of a mail that has come or gone; none of them can undo that. */
export async function tellFeatures(app: App, tell: (hooks: MailHooks) => unknown): Promise<void> {
  for (const hooks of app.gather('mail')) {
    try {
      await tell(hooks);
    } catch (error) {
      app.log(`[mail] a mail hook failed: ${reasonOf(error)}`);
    }
  }
}

/** How far this install is set up, measured from what it holds and never from which screens were opened. */
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { counted } from '#core/shared/counted.ts';
import { ownName } from '#core/shared/self.ts';
import { ai, providers } from '#ai/models/server/door.ts';
import { awaitsAddress } from '#ai/models/shared/ready.ts';
import { setupWork } from '#day/start/server/door.ts';
import { setupState, type SetupPlace, type SetupState } from '#frame/help/shared/docs.ts';
import { packs } from '#packs/registry/server/door.ts';

interface Step {
  title: string;
  done: boolean;
  detail?: string;
  /** Why it matters, what to ask the user, and the walkthrough or the page that does it. */
  why: string;
  ask: string;
  open?: string;
  at?: SetupPlace;
}

/** A model that was chosen for this computer answers once it is installed. */
async function aiAnswers(app: App): Promise<boolean> {
  if (!app.use(ai)._aiReady()) return false;
  const { provider, model } = app.use(providers).destination({ task: 'draft' });
  if (provider !== 'ollama') return !awaitsAddress(app.loadConfig());
  const held = await app.use(providers).ollamaList();
  return held.ok && held.models.some(({ name }) => name === model || name === `${model}:latest`);
}

/** More than the example of any line of work brings. */
const mostExamples = 100;
/** Whether records are there that did not come with the example of a line of work: its people are nobody's customers. */
function holdsOwn({ store }: App, type: 'company' | 'contact' | 'lead'): boolean {
  return store.count(type) > mostExamples || store.findLite(type, ['vertical']).some(({ vertical }) => !vertical);
}

function stepsOf(app: App, talks: boolean): Step[] {
  const { store } = app;
  const config = app.loadConfig();
  const set = app.use(setupWork)();
  const inUse = app.use(packs).inUse();
  const [companies, products] = [store.count('company'), store.count('product')];
  const hasMail = set['connect_mail'] === true;
  return [
    {
      title: 'Connect your mailbox',
      done: hasMail,
      detail: config.outlookAccount || config.gmailEmail || '',
      why: 'Your mail is then filed under the companies it belongs to, and you write from here.',
      ask: 'Is your mail at Google, at Microsoft or somewhere else?',
      open: 'connect_mail',
    },
    {
      title: 'Bring in your companies and people',
      done: (['company', 'contact', 'lead'] as const).some((type) => holdsOwn(app, type)),
      detail: companies ? counted(companies, 'company', 'companies') : '',
      ...(config.orgSyncKey && !config.recSync?.enabled
        ? {
            why: 'Your colleagues have them already. They come once you switch on “Share my records with my team”, under Settings → Integrations → Team.',
            ask: 'Shall your colleagues’ records come here?',
            at: { page: 'config', tab: 'integrations', sub: 'team' },
          }
        : {
            why: `Everything else hangs on them. ${hasMail ? 'Those who write to you are made from their mail: press “file me” in the inbox. ' : ''}A spreadsheet is imported from the Companies page, another CRM is brought over under Settings → Integrations.`,
            ask: 'Where do you keep your customers today?',
            at: { page: hasMail ? 'inbox' : 'companies' },
          }),
    },
    {
      title: 'Choose your line of work',
      done: Boolean(config.setupPackChosen) || config.setupPackSkipped === true || inUse.length > 0,
      detail: inUse.join(', '),
      why: 'It brings the record types and pages that your work needs. They are under Settings → Data.',
      ask: 'What do you sell, and to whom?',
      at: { page: 'config', tab: 'data', sub: 'entities' },
    },
    {
      title: 'Say who you are',
      done: ownName(config) !== '',
      detail: ownName(config),
      why: 'Your name stands under your mail and in what is written for you. It is asked for in Settings → My Info.',
      ask: 'What name should your customers read?',
      at: { page: 'config', tab: 'me' },
    },
    {
      title: 'Connect an AI',
      done: talks,
      ...(awaitsAddress(config)
        ? {
            why: 'It answers questions about your records, writes drafts and keeps the briefs. zovira’s own does so once your address is verified: press “Verify your address…” in Settings → My Info.',
            ask: 'Shall a code go to your address?',
            at: { page: 'config', tab: 'me' },
          }
        : {
            why: 'It answers questions about your records, writes drafts and keeps the briefs. It is chosen in Settings → Integrations.',
            ask: 'Do you have a key of an AI provider, or should a model run on this computer?',
            at: { page: 'config', tab: 'integrations', sub: 'ai' },
          }),
    },
    {
      title: 'Back up your data',
      done: set['backup'] === true,
      why: 'Your book lives on this computer alone: a lost disk would be the end of it.',
      ask: 'Every day, or every week?',
      open: 'backup',
    },
    {
      title: 'Set your targets',
      done: set['targets'] === true,
      why: 'The briefs then say how far you are and what is needed a day.',
      ask: 'How much do you want to close this quarter?',
      open: 'targets',
    },
    {
      title: 'List what you sell',
      done: products > 0,
      detail: products ? counted(products, 'product') : '',
      why: 'Deals, quotes and the reading of an account’s engagement go by product. They have a page of their own.',
      ask: 'Which products or services do your deals name?',
      at: { page: 'custom:product' },
    },
    {
      title: 'Decide what happens when people react',
      done: set['rules'] === true,
      why: 'Somebody who clicks or answers is then followed up without you having to watch for it.',
      ask: 'Should a click make a task for you?',
      open: 'rules',
    },
  ];
}

const nextOf = ({ title, why, ask, open, at }: Step): SetupState['next'] => ({ title, why, ask, ...(open && { open }), ...(at && { at }) });

export const answerSetupState: Answered = answer(setupState, {}, async (_, app): Promise<{ ok: true } & SetupState> => {
  const talks = await aiAnswers(app);
  const steps = stepsOf(app, talks);
  const next = steps.find(({ done }) => !done);
  return {
    ok: true,
    steps: steps.map(({ title, done, detail = '' }) => ({ title, done, detail: done ? detail : '' })),
    done: steps.filter(({ done }) => done).length,
    total: steps.length,
    complete: !next,
    talks,
    ...(next && { next: nextOf(next) }),
  };
});

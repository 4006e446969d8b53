import { expose, on } from '#core/page/handlers.ts';
import './enter.ts';
import * as handlers from './handlers.ts';
import './walkthroughs.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

const prospecting = (): Promise<typeof import('./prospecting/index.ts')> => import('./prospecting/index.ts');
const setup = (): Promise<typeof import('./setup/index.ts')> => import('./setup/index.ts');
on._zvsWizard({ key: 'targets', load: async () => (await setup()).targets });
on._zvsWizard({ key: 'backup', load: async () => (await setup()).backup });
on._zvsWizard({ key: 'automations', load: async () => (await import('./automations/index.ts')).automationsWalk });
on._zvsWizard({ key: 'rules', load: async () => (await import('./rules/index.ts')).rules });
on._zvsWizard({ key: 'after_event', load: async () => (await import('./event/index.ts')).afterEvent });
on._zvsWizard({ key: 'connect_mail', load: async () => (await setup()).connectMail });
on._zvsWizard({ key: 'close_week', load: async () => (await import('./week/index.ts')).closeTheWeek });
on._zvsWizard({ key: 'meeting_prep', load: async () => (await import('./meetings/index.ts')).meetingPrep });
on._zvsWizard({ key: 'after_meeting', load: async () => (await import('./meetings/index.ts')).afterTheMeeting });
on._zvsWizard({ key: 'find_execs', load: async () => (await prospecting()).findExecs });
on._zvsWizard({ key: 'make_list', load: async () => (await prospecting()).makeAList });
on._zvsWizard({ key: 'target_list', load: async () => (await prospecting()).targetList });
on._zvsWizard({ key: 'competitors', load: async () => (await import('./competitors/index.ts')).competitors });

import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { firstText } from '#records/shared/first-text.ts';
import { activitiesFor, activityList } from '../../shared/activity-routes.ts';
import { keepActivities, type Person } from './cache.ts';
import { drawActivities, isOpen } from './card.ts';

type Link = AnyRecord & { record?: AnyRecord };
const companyPeople: Route<{ companyId: string; name: string; url: string }, { links?: Link[]; contacts?: Link[] }> = route('GET', '/api/company-contacts');

function personOf({ record = { id: '' }, ...link }: Link): Person {
  const both = `${firstText(record, 'firstName')} ${firstText(record, 'lastName')}`.trim();
  const email = firstText(record, 'email') || undefined;
  return { id: firstText(link, 'entityId') || record.id, name: firstText(link, 'name') || both || email || 'Contact', email };
}

async function peopleOf({ record, id }: CardContext): Promise<Person[]> {
  const sent = { companyId: firstText(record, 'companyId', 'id') || id, name: firstText(record, 'companyName', 'name'), url: firstText(record, 'companyUrl', 'url') };
  const answer = await ask(companyPeople, sent);
  const links = 'links' in answer ? answer.links : 'contacts' in answer ? answer.contacts : [];
  return (links ?? []).map(personOf).filter((person) => person.id);
}

registerSection({
  type: 'activities',
  label: 'Activities',
  labelEntity: 'To do',
  desc: 'Tasks, calls and meetings to come, and those that were done',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 3, h: 3 },
  tables: ['activity'],
  async loadEntity(context) {
    const [answer, activityContacts] = await Promise.all([ask(activityList, activitiesFor(context.type, context.id)), context.type === 'company' ? peopleOf(context) : []]);
    const activities = answer.ok ? answer.activities : [];
    keepActivities(activities, activityContacts);
    return { activities, activityContacts };
  },
  count: ({ activities = [] }) => activities.filter(isOpen).length || undefined,
  headerActions: () => iconButton({ label: 'Add a task, call or meeting', icon: 'plus', small: true, press: call('_actAddOpen', element) }),
  renderEntity: drawActivities,
});

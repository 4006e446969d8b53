import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { isToDo } from '#book/notes/shared/activity.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { activitiesFor, activityList } from '../../shared/activity-routes.ts';
import { resumeForm } from './add-form.ts';
import { keepActivities, type Person } from './cache.ts';
import { drawActivities } from './card.ts';

async function peopleOf({ type, record, id }: CardContext): Promise<Person[]> {
  const personOf = ({ entityId, name, record: person }: { entityId: string; name: string; record: { id: string } }): Person => ({
    id: entityId || person.id,
    name: name || firstText(person, 'name', 'email') || 'Contact',
    email: firstText(person, 'email'),
  });
  if (type === 'partner') {
    const answer = await ask(recordLinks, { id });
    return answer.ok ? answer.links.filter(({ entityType }) => entityType === 'contact').map(personOf) : [];
  }
  if (type !== 'company') return [];
  const account = {
    companyId: firstText(record, 'companyId', 'id') || id,
    name: firstText(record, 'companyName', 'name'),
    url: firstText(record, 'companyUrl', 'url'),
  };
  const answer = await ask(companyContacts, account);
  return answer.ok ? answer.links.map(personOf) : [];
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
    const [answer, activityContacts] = await Promise.all([ask(activityList, activitiesFor(context.type, context.id)), peopleOf(context)]);
    keepActivities(answer.ok ? answer.activities : [], activityContacts);
    return { activityContacts, ...(answer.ok && { activities: answer.activities }) };
  },
  count: ({ activities = [] }) => activities.filter(isToDo).length || undefined,
  headerActions: () => iconButton({ label: 'Add a task, call or meeting', icon: 'plus', small: true, press: call('_actAddOpen', element) }),
  renderEntity: (context) => (context.activities ? drawActivities(context) : unread('The to-do list', 'activities')),
  afterRender: (_, root) => resumeForm(root),
});

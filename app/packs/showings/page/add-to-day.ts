/** Puts homes that were ticked somewhere onto a showing day. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { addPlaces } from '../shared/add-to-day.ts';
import { comingDays } from '../shared/day-flow.ts';

async function add(dayId: string, label: string, type: string, ids: string[], contactIds: string[]): Promise<void> {
  const answer = await ask(addPlaces, { dayId, type, ids, contactIds });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Nothing was added to the day', msg: answer.error });
  const { added, people, published } = answer;
  const said = [
    added ? `${counted(added, 'home')} added` : 'The homes were on it already',
    people > 0 && `${counted(people, 'person', 'people')} joined`,
  ];
  on.showToast({
    kind: 'success',
    title: label,
    msg: `${said.filter(Boolean).join(', ')}.${published ? ' Publish the day again to show it to its buyers.' : ''}`,
    actionLabel: 'See the day',
    onclickJs: call('_sdfDay', dayId),
  });
}

/** Asks for the day: one that is coming, or a new one for the people who come. */
export async function _sdAddPlacesToDay(type: string, ids: readonly string[], contactIds: readonly string[] = []): Promise<void> {
  const homes = ids.filter(Boolean);
  const people = contactIds.filter(Boolean);
  if (!homes.length) return void on.showToast({ kind: 'warning', title: 'Tick the homes first' });
  const answer = await ask(comingDays, {});
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'The showing days could not be read', msg: answer.error });
  const begin = { id: '', label: '➕ New showing day…' };
  const start = (): unknown => on._sdfOpen({ homes, contactIds: people });
  // A new day is planned from listings.
  const days = type === 'property' ? answer.days : [begin, ...answer.days];
  if (!days.length)
    return void on.showToast({ kind: 'info', title: 'No showing day is coming up', msg: 'Plan one first, then add the home to it.' });
  if (days.length === 1 && !days[0]!.id) return void start();
  on._etShowPickerModal(`Put ${counted(homes.length, 'home')} on a showing day`, 'Which day?', days, ({ id, label }) =>
    id ? add(id, label, type, homes, people) : start(),
  );
}

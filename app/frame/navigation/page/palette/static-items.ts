import { on } from '#core/page/handlers.ts';
import { type IconKey, isIcon } from '#core/page/icons/icon.ts';
import { _navIconKey } from '#core/page/icons/stored.ts';
import { panelOf, shownPanel } from '#core/page/panels.ts';
import { settingsCards } from '#core/page/settings-cards.ts';
import { searched } from '#core/shared/searched.ts';
import { pluralInSentence, singularInSentence, singularLabel } from '#book/records/shared/type-label.ts';
import { _navResolvePanelId } from '../../shared/default-items.ts';
import { _cmdkFuzzy } from '../../shared/rank.ts';
import { isCommand } from '../commands/execute.ts';
import { known } from '../follow.ts';
import { _navItems } from '../items.ts';
import { _zvUiMode, hasPage } from '../mode.ts';
import { pageLabel } from '../names.ts';
import { _navAvailableTargets } from '../travel.ts';
import { views } from './cache.ts';
import { makeRow, marked, type Row } from './row.ts';

interface Command {
  /** The note in small letters, unless it says more. */
  kind?: string;
  label: string;
  /** Other words that it answers to. */
  also?: string | undefined;
  note: string;
  icon: IconKey;
  run(): unknown;
}

/** Whether each word of the term begins one of these. */
function isAlso(words: string, term: string): boolean {
  const known = searched(words).split(' ');
  const asked = searched(term).split(/\s+/).filter(Boolean);
  return term.length > 2 && asked.every((one) => known.some((word) => word.startsWith(one)));
}

/** What can be done with the record whose page is open. */
function withRecord(): Command[] {
  const { type = '', mountEl } = on._entityDetailState ?? {};
  if (!type || !mountEl || shownPanel() !== 'record') return [];
  const noun = singularInSentence(type, on._edtDef(type));
  return [{ label: `Delete this ${noun}`, note: 'Action', icon: 'trash', run: () => on._etDeleteOpen() }];
}

/** One for each type of record that the menus of this mode lead to. */
function newRecords(): Command[] {
  const own = _navItems.flatMap(({ id }) => (id.startsWith('custom:') && hasPage(id) ? [id.slice('custom:'.length)] : []));
  const deals = hasPage('opportunities') ? ['opportunity'] : [];
  return [...new Set(['company', 'contact', ...deals, ...own])].map((type) => ({
    label: `New ${singularInSentence(type, on._edtDef(type))}`,
    also: `new add create ${type === 'opportunity' ? 'deal' : singularLabel(type, on._edtDef(type))}`,
    note: 'Action',
    icon: 'plus',
    run: () => on._etNewRecord(type),
  }));
}

/** Each goes to the list that it was saved of, and puts itself on. */
function viewsOfLists(): Command[] {
  return views.map((view) => {
    const note = `View of ${pluralInSentence(view.entityType, on._edtDef(view.entityType))}`;
    return { kind: 'view', label: view.name, note, icon: 'filter', run: () => on._svOpenAndApply(view) };
  });
}

/** One that was typed here goes along to the bar that carries it out. */
function typeCommand(term: string): Command {
  const shown = { label: 'Type a command', note: 'Action', icon: 'right' } as const;
  return isCommand(term)
    ? { ...shown, kind: 'command', also: term, run: () => on._cmdBarShow(term) }
    : { ...shown, run: () => on._cmdBarShow() };
}

/** Lines of work that aren't set up here: they answer to their own words alone. */
function linesOfWork(term: string): Command[] {
  return (on._packOffers ?? [])
    .filter(({ also }) => isAlso(also, term))
    .map(({ id, label, also }) => ({ kind: 'pack', label, also, note: 'Industry pack', icon: 'layers', run: () => on._vpOpen(id) }));
}

function commands(term: string): Command[] {
  return [
    ...newRecords(),
    ...withRecord(),
    { label: 'Write a note', note: 'Action', icon: 'note', run: () => on._zvNoteOpen() },
    { label: 'Capture text', note: 'Action', icon: 'addlist', run: () => on._captureOpen() },
    typeCommand(term),
    { label: 'What’s new', note: 'Action', icon: 'sparkle', run: () => on._zvWhatsNewShow(true) },
    { label: _zvUiMode() === 'life' ? 'Switch to work' : 'Switch to life', note: 'Action', icon: 'refresh', run: () => on._zvModeToggle() },
  ];
}

/** A page also answers to its own title: the menu may give it another name. */
function pageRow(id: string, label: string, icon: string): Command {
  const panel = panelOf(id);
  return {
    label,
    also: panel && `${panel.label} ${panel.also ?? ''}`,
    note: 'Page',
    icon: isIcon(icon) ? icon : 'grid',
    run: () => on.goPanel(id),
  };
}

/** Pages to jump to, commands and, once something is typed, saved views: those that answer to the term. */
export function _cmdkStaticItems(term = ''): Row[] {
  const pages = _navAvailableTargets()
    .filter(({ id }) => hasPage(id))
    .map(({ id, label, icon }) => pageRow(id, label, icon));
  // A menu may lead there under another name, as Calendar does to the activities.
  const byOtherNames = _navItems
    .filter(({ id }) => _navResolvePanelId(id) !== id && hasPage(_navResolvePanelId(id)))
    .map((item) => pageRow(_navResolvePanelId(item.id), pageLabel(item.id), _navIconKey(item)))
    .filter(({ label }) => !pages.some((page) => page.label === label));
  const settings = settingsCards()
    .filter(({ isFor }) => isFor?.(known ?? {}) ?? true)
    .map(({ tab, sub, label, also, icon }): Command => ({
      label,
      also,
      note: 'Settings',
      icon,
      run: () => on._handleCmdNavigation({ page: 'config', tab, ...(sub && { sub }), card: label }),
    }));
  return [...pages, ...(term ? byOtherNames : []), ...settings, ...commands(term), ...(term ? viewsOfLists() : []), ...linesOfWork(term)]
    .filter(({ label, note, also = '' }) => _cmdkFuzzy(`${label} ${note}`, term) || isAlso(also, term))
    .map(({ label, also = '', note, icon, run, kind = note.toLowerCase() }) => ({
      ...makeRow(kind, label, icon, marked(label, term), note, run),
      isMeant: kind !== 'command' && isAlso(also, term),
    }));
}

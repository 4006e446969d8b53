import { expose, later, type LaterOf, type Loader, loader, on } from '#core/page/handlers.ts';
import { panel, shownPanel } from '#core/page/panels.ts';

const functions: Loader<typeof import('./functions.ts')> = loader(() => import('./functions.ts'));
const loaded = ['_dupesDoMerge', '_dupesMergeAll', '_dupesMergeGroup', '_dupesRefreshGrids', '_dupesScan', '_dupesShowErrors'] as const;

/** Shows the records of a type that look the same, on their page. */
async function _dupesOpen(type: string): Promise<void> {
  const { chooseType, showDuplicates } = await functions();
  // Before the page opens, which would compare all records of the type that it showed last.
  chooseType(type);
  await (shownPanel() === 'duplicates' ? showDuplicates() : on.goPanel('duplicates'));
}

type Loaded = LaterOf<typeof functions, (typeof loaded)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Loaded {
    _dupesOpen: typeof _dupesOpen;
  }
}
expose({ _dupesOpen });
expose(later(functions, loaded));
panel({
  key: 'duplicates',
  label: 'Duplicates',
  also: 'merge',
  icon: 'merge',
  open: async (place) => (await functions()).openDuplicates(place),
});

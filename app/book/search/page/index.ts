import { loader, wrap } from '#core/page/handlers.ts';

/** Comes with the palette, whose rows it orders. */
const ranking = loader(() => import('./palette-rank.ts'));

wrap('_cmdkRender', 'ranking', (before) => {
  void ranking();
  return (rows) => before(ranking.loaded?.orderedRows(rows) ?? rows);
});

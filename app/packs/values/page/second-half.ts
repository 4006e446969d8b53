import { expose, later, loader, on, type LaterOf, type Loader } from '#core/page/handlers.ts';
import './reads/cards.ts';
import * as reads from './reads/handlers.ts';

const board: Loader<typeof import('./clients/board.ts')> = loader(() => import('./clients/board.ts'));
const ofBoard = ['_hvLoad', '_hvMonthly', '_hvPaint', '_hvQueueGo', '_hvRefiPill', '_hvRefresh'] as const;

type Reads = typeof reads;
interface Own extends Reads, LaterOf<typeof board, (typeof ofBoard)[number]> {}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(reads);
expose(later(board, ofBoard));

on._mktTab({
  key: 'home-values',
  label: 'Home values',
  async open(place) {
    place.innerHTML = '<div id="hvMount"></div>';
    await (await board())._hvLoad();
  },
});

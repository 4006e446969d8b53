import { expose } from '#core/page/handlers.ts';
import './reads/cards.ts';
import * as reads from './reads/handlers.ts';

type Reads = typeof reads;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Reads {}
}
expose(reads);

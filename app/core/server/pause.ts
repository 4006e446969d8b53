import { AsyncLocalStorage } from 'node:async_hooks';
import { setImmediate, setTimeout } from 'node:timers';

// The server has one thread. Work on many records goes in steps and asks for a pause between them, and all such work
// shares one budget for each turn of the event loop. So ten jobs at once make one another slower, but no request waits
// for more than one step.

/** A step ends somewhat late, and the thread must be free after 15 ms. */
const budgetMs = 8;
/** How many steps somebody's request may take before work behind the scenes gets one. */
const mostInFront = 3;
/** For so many steps a request keeps its place in the line. One that needs more is a long job, and goes to the end each time. */
const stepsInPlace = 8;
/** An answer that is ready keeps the first place for so many steps, enough for a list of a hundred thousand records. */
const stepsToWrite = 60;

/** Whose steps these are. */
interface Owner {
  isBehind: boolean;
  place: number;
  steps: number;
}
interface Step {
  place: number;
  /** The place that a long job came with: the highest was asked for last. What is short goes before all of these. */
  asked: number;
  go(): void;
}
const front: Step[] = [];
const behind: Step[] = [];
const owners = new AsyncLocalStorage<Owner>();
let lastPlace = 0;

/** When this turn's budget is used up; 0 while nobody has worked in it. */
let until = 0;
let inFront = 0;
let holds = 0;
/** When the thread was last free to look for requests, and whether work in steps has waited for what came then. */
let freeAt = 0;
let hasWaited = false;

function beginTurn(): void {
  until = performance.now() + budgetMs;
  setImmediate(endTurn);
}

/** The thread looks for requests before the next turn begins; what they start has to wait with the others. */
function endTurn(): void {
  const isWaitedFor = front.length + behind.length > 0;
  until = isWaitedFor ? performance.now() : 0;
  freeAt = until;
  if (isWaitedFor) setImmediate(giveTurn);
}

/** Requests that came in a bunch have held the thread already: others come first, once. */
function isRoundFull(): boolean {
  const now = performance.now();
  hasWaited = !hasWaited && now - freeAt > budgetMs / 2;
  freeAt = now;
  return hasWaited;
}

function giveTurn(): void {
  if (holds) return void setTimeout(giveTurn, 1);
  if (isRoundFull()) return void setImmediate(giveTurn);
  beginTurn();
  const isTheirs = behind.length > 0 && (!front.length || inFront >= mostInFront);
  inFront = isTheirs ? 0 : inFront + 1;
  (isTheirs ? behind.shift() : takeInFront())?.go();
}

/** People wait for what they opened last: that gets most steps, and each third one goes to whoever has waited longest. */
function takeInFront(): Step | undefined {
  if (!front.length || inFront % mostInFront === 0) return front.shift();
  const latest = front.reduce((best, step) => (step.asked > best.asked ? step : best));
  return front.splice(front.indexOf(latest), 1)[0];
}

function lineUp(go: () => void): void {
  const owner = owners.getStore();
  const isShort = owner !== undefined && !owner.isBehind && owner.steps++ < stepsInPlace;
  const place = isShort ? owner.place : ++lastPlace;
  const line = owner?.isBehind ? behind : front;
  const step = { place, asked: isShort ? Infinity : (owner?.place ?? 0), go };
  line.splice(line.findLastIndex((other) => other.place <= place) + 1, 0, step);
}

/** Begins a turn's budget, for work that holds the thread before it first asks for a pause; too dear for each request. */
export function countFromHere(): void {
  if (!until) beginTurn();
}

/** Whether work in steps must stop here, for work that is no loop of its own; whoever stops then awaits `pause`. */
export function isTimeUp(): boolean {
  countFromHere();
  return holds > 0 || performance.now() >= until;
}

/** For loops over many records: called in each round, it gives others their turn when one is due, and nothing to wait for when none is. */
export function pause(): Promise<void> | undefined {
  if (!isTimeUp()) return undefined;
  return new Promise(lineUp);
}

/** Does the same with each of many items, in steps that leave others their turn; stops when `work` answers false. */
export async function eachInSteps<Item>(items: Iterable<Item>, work: (item: Item) => unknown): Promise<void> {
  for (const item of items) {
    const due = pause();
    if (due) await due;
    if (work(item) === false) break;
  }
}

/** What `make` gives for each of many items, made in the same way. */
export async function mapInSteps<Item, Made>(items: Iterable<Item>, make: (item: Item, at: number) => Made): Promise<Made[]> {
  const made: Made[] = [];
  await eachInSteps(items, (item) => void made.push(make(item, made.length)));
  return made;
}

/** Those of many items that pass, found in the same way. */
export async function filterInSteps<Item>(items: Iterable<Item>, passes: (item: Item) => boolean): Promise<Item[]> {
  const kept: Item[] = [];
  await eachInSteps(items, (item) => void (passes(item) && kept.push(item)));
  return kept;
}

/** Runs work that nobody waits for: its steps come after those of requests. */
export function behindTheScenes<Result>(work: () => Result): Result {
  return owners.run({ isBehind: true, place: 0, steps: 0 }, work);
}

/** Whether nobody waits for the work that runs now. */
export const isBehindTheScenes = (): boolean => owners.getStore()?.isBehind ?? false;

/**
 * Runs the work of one request, whose steps come before those of later ones. Taking turns, the twenty requests of a page
 * would all end at the very last, and the window would have nothing to draw until then.
 */
export function inOrderOfArrival<Result>(work: () => Result): Result {
  // What is left of this turn's budget belongs to those who wait.
  if (front.length) until = performance.now();
  return owners.run({ isBehind: false, place: ++lastPlace, steps: 0 }, work);
}

/** Runs the writing of an answer, which goes before all that others still work on. */
export function beforeOthers<Result>(work: () => Result): Result {
  return owners.run({ isBehind: false, place: 0, steps: stepsInPlace - stepsToWrite }, work);
}

/** Lets no work in steps go on until `work` is done, while requests are answered as always. */
export async function holdSteps(work: Promise<unknown>): Promise<void> {
  holds += 1;
  await work.finally(() => (holds -= 1));
}

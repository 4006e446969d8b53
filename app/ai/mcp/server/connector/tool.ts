import type { Route } from '#core/shared/route.ts';
import type { ToolDefinition, ToolInput } from '#ai/tools/shared/tool.ts';
import type { Io } from './io.ts';

export type Place = Pick<Route<never, unknown>, 'method' | 'path'>;

/** A tool that is written for an outside assistant, and works through the routes of the app's own screens. */
export interface OutsideTool extends ToolDefinition {
  /** Every route that it asks: the connector's key opens no others. It is offered in an app that answers the first. */
  presses: [Place, ...Place[]];
  /** Gives the text that the assistant reads; a failure is thrown in a sentence that says what to do next. */
  run(args: ToolInput, io: Io): Promise<string>;
}

export const textOf = (value: unknown): string => String(value ?? '').trim();

/** An argument that must be there. */
export function required(args: ToolInput, name: string): string {
  const value = textOf(args[name]);
  if (!value) throw new Error(`${name} is required`);
  return value;
}

export function oneOf<Word extends string>(args: ToolInput, name: string, words: readonly Word[]): Word {
  const word = words.find((one) => one === textOf(args[name]));
  if (!word) throw new Error(`${name} must be one of ${words.join(', ')}`);
  return word;
}

export const textsOf = (value: unknown): string[] => [value].flat().map(textOf).filter(Boolean);
export const objectOf = (value: unknown): ToolInput => (value && typeof value === 'object' ? (value as ToolInput) : {});
export const objectsOf = (value: unknown): ToolInput[] => (Array.isArray(value) ? value.map(objectOf) : []);

export const aChoice = (description: string, words: readonly string[]): object => ({ type: 'string', enum: words, description });
export const someObjects = (description: string, items: object): object => ({ type: 'array', description, items });

/** Lines of an answer; what is empty or false is left out. */
export const lines = (...parts: unknown[]): string => parts.flat().filter(Boolean).join('\n');
/** The same within one line. */
export const dotted = (...parts: unknown[]): string => parts.filter(Boolean).join(' · ');

/** An argument that is a day; empty when it is absent. */
export function dayOf(args: ToolInput, name: string): string {
  const day = textOf(args[name]);
  const isDay = /^\d{4}-\d\d-\d\d$/.test(day) && new Date(day).toJSON()?.startsWith(day);
  if (day && !isDay) throw new Error(`${name} must be a day in the form YYYY-MM-DD`);
  return day;
}

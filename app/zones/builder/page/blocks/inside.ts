// What the controls of the blocks call by name.
export * from './about.ts';
export * from './buyers.ts';
export * from './calls.ts';
export * from './data.ts';
export * from './examples.ts';
export * from './formatter.ts';
export { _rbPickFile, _rbShrinkImage } from './pictures.ts';
export * from './questions.ts';

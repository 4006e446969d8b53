/** The second halves of all features that have one. */
import.meta.glob('/app/*/*/page/second-half.ts', { eager: true });
export {};

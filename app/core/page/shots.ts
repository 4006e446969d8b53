import type { Shot } from './shot.ts';

export const shots: Shot[] = [
  { name: 'first-page', address: '/' },
  { name: 'kit', address: '/?kit' },
];

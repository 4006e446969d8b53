export { closingsIn } from './closings.ts';

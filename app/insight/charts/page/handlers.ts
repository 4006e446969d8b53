export { zvChart } from './charts.ts';

import './runs/index.ts';

import './analysis/state.ts';

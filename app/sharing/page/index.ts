import './shares-card.ts';
import './sharing.css';

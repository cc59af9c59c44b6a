// A worker thread can’t run TypeScript by itself, so this file loads the compiler first.
import { register } from 'tsx/esm/api';

register();
await import('./worker.ts');

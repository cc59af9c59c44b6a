import { Service } from '@angular/core';
import { Environment } from '@common/environment';

/** Measures times and prints them to the console, except in production. */
@Service()
export class PerformanceMonitorService {
  /** Starts a timer. Returns the key that stops it, because several timers can have the same name. */
  timeFuncStart(name: string): string {
    const key = `${performance.now()}--${1 + Math.random() * 10}`;
    if (!Environment.production) {
      console.time(`${name}--${key}`);
    }
    return key;
  }

  timeFuncStop(name: string, key: string): void {
    if (!Environment.production) {
      console.timeEnd(`${name}--${key}`);
    }
  }
}

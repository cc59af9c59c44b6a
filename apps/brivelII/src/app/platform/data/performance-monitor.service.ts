import { Injectable } from '@angular/core';
import { Environment } from '@common/environment';

/** Timers in the console, which builds for people's devices don't have. */
@Injectable({ providedIn: 'root' })
export class PerformanceMonitorService {
  /** Answers the key that stops it: several may run under one name. */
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

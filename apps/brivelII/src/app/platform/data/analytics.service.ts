import { Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { loadExternalScript } from './external-script';

type Tracker = ((...command: unknown[]) => void) & { q?: unknown[][] };

/** Counts what people use. Without a property id in the settings it does nothing. */
@Injectable({ providedIn: 'root' })
export class AnalyticsService {
  private tracker?: Tracker;

  bootGa(): void {
    this.appendGaTrackingCode(Environment.production);
  }

  /** With the property for people's devices, or with the one for trying out. */
  appendGaTrackingCode(forPeople: boolean): void {
    const id = forPeople ? Environment.analyticsId : Environment.analyticsTestId;
    if (!id || this.tracker) return;

    // The script, once there, works off what was asked of this before.
    const page = window as { ga?: Tracker };
    const waiting: unknown[][] = [];
    page.ga = Object.assign((...command: unknown[]) => void waiting.push(command), { q: waiting });
    this.tracker = (...command) => page.ga?.(...command);
    this.tracker('create', id, 'auto');
    loadExternalScript('https://www.google-analytics.com/analytics.js').catch(() => {});
  }

  emitEvent(category: string, action: string, label = '', value: string | number = ''): void {
    this.tracker?.('send', 'event', category, action, label, value);
  }

  trackPageView(path: string): void {
    this.tracker?.('send', 'pageview', path);
  }

  /** Something that happened once, by its name. */
  fireLogEvent(name: string): void {
    this.emitEvent('log', name);
  }
}

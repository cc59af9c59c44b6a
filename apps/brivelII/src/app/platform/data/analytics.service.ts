import { Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { loadExternalScript } from './external-script';

type Tracker = ((...command: unknown[]) => void) & { q?: unknown[][] };

/** Sends usage statistics to Google Analytics. It does nothing if the settings have no property id. */
@Injectable({ providedIn: 'root' })
export class AnalyticsService {
  private tracker?: Tracker;

  bootGa(): void {
    this.appendGaTrackingCode(Environment.production);
  }

  /** Loads the script, with the property for real users or with the one for tests. */
  appendGaTrackingCode(forPeople: boolean): void {
    const id = forPeople ? Environment.analyticsId : Environment.analyticsTestId;
    if (!id || this.tracker) return;

    // Until the script has loaded, commands wait in this list. The script then runs them.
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

  /** Reports that something happened, by its name. */
  fireLogEvent(name: string): void {
    this.emitEvent('log', name);
  }
}

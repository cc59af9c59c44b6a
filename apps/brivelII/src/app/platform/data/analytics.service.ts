import { Service } from '@angular/core';
import { Environment } from '@common/environment';
import { loadExternalScript } from './external-script';

type Tracker = ((...command: unknown[]) => void) & { q?: unknown[][] };

/** Sends usage statistics to Google Analytics. It does nothing if the settings have no property id. */
@Service()
export class AnalyticsService {
  private tracker?: Tracker;

  bootGa(): void {
    this.appendGaTrackingCode(Environment.production);
  }

  /** Loads the tracking script. Visits during development are counted separately from those of real users. */
  appendGaTrackingCode(isProduction: boolean): void {
    const propertyId = isProduction ? Environment.analyticsId : Environment.analyticsTestId;
    if (!propertyId || this.tracker) return;

    const page = window as { ga?: Tracker };
    page.ga = createWaitingTracker();
    // The script replaces `page.ga` when it has loaded, so this reads it anew for each command.
    this.tracker = (...command) => page.ga?.(...command);
    this.tracker('create', propertyId, 'auto');
    loadExternalScript('https://www.google-analytics.com/analytics.js').catch(() => {});
  }

  emitEvent(category: string, action: string, label = '', value: string | number = ''): void {
    this.tracker?.('send', 'event', category, action, label, value);
  }

  trackPageView(path: string): void {
    this.tracker?.('send', 'pageview', path);
  }

  fireLogEvent(name: string): void {
    this.emitEvent('log', name);
  }
}

/** A tracker that stores all commands in its list `q`. When the real script has loaded, it runs them. */
function createWaitingTracker(): Tracker {
  const commands: unknown[][] = [];
  const storeCommand = (...command: unknown[]) => {
    commands.push(command);
  };
  return Object.assign(storeCommand, { q: commands });
}

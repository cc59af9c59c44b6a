import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import { calcBackgroundImage } from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import { featureStateOf } from '@common/site-features';
import type { ContactLabel } from '@common/wire/contacts';
import type { WebsiteFeature } from '@common/wire/website';
import { updatedLink } from './site-links';

/**
 * Manages the events and pages that are featured on the website's home page, and the members' requests to feature one.
 */
@Service()
export class PromoteService {
  private readonly socket = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly labels = inject(ContactLabelService);
  private readonly events = inject(EventFixtureService);

  /**
   * Saves a featured item. The id -1 creates a new one. `before` is the item without this person's changes: if it is
   * given, the server keeps what other people have changed in the meantime. Throws a `RequestError` if the server
   * refuses.
   */
  async requestFeature(websiteFeature: WebsiteFeature, before?: WebsiteFeature): Promise<WebsiteFeature> {
    const request = before ? { websiteFeature, before } : { websiteFeature };
    const reply = await this.socket.request('requestFeature', request);
    return reply.websiteFeature;
  }

  /** Loads all featured items of the club. Throws if this fails. */
  async loadAllFeatures(): Promise<WebsiteFeature[]> {
    const reply = await this.socket.request('findFeatures', {});
    return reply.websiteFeatures;
  }

  /**
   * Loads all featured items, or only the active ones with their events. Shows an error and returns an empty list if
   * this fails.
   */
  async findFeatures(onlyActive: boolean): Promise<WebsiteFeature[]> {
    const features = await toastOnError(this.toasts, this.loadAllFeatures());
    if (!features) return [];
    return onlyActive ? this.addEvents(features.filter(isActiveFeature)) : features;
  }

  /** Adds the event's data and picture to each item that features an event. */
  async addEvents(features: readonly WebsiteFeature[]): Promise<WebsiteFeature[]> {
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const featuresWithEvents: WebsiteFeature[] = [];
    for (const feature of features) {
      const featureWithEvent = await this.addEvent(feature, labels);
      featuresWithEvents.push(featureWithEvent);
    }
    return featuresWithEvents;
  }

  /** Updates the featured items of a page whose address has changed. Otherwise, the home page would hide them. */
  async updatePageLinks(from: string, to: string): Promise<void> {
    const features = await toastOnError(this.toasts, this.loadAllFeatures());
    if (!features) return;

    for (const feature of features) {
      const leadsToPage = updatedLink(feature.pageUrl, from, to) !== feature.pageUrl;
      if (leadsToPage) {
        const updatedFeature = { ...feature, pageUrl: to };
        await toastOnError(this.toasts, this.requestFeature(updatedFeature, feature));
      }
    }
  }

  /** Removes all featured items from the home page. They are still listed as expired. */
  async removeAllFeatures(): Promise<void> {
    const now = Date.now();
    const features = await this.loadAllFeatures();
    const shownFeatures = features.filter((feature) => ['live', 'default'].includes(featureStateOf(feature)));
    for (const feature of shownFeatures) {
      const wasActivated = feature.activated > -1;
      const activated = wasActivated ? feature.activated : feature.requested;
      await this.requestFeature({ ...feature, defaultOrderIndex: -1, activated, expiry: now });
    }
  }

  private async addEvent(feature: WebsiteFeature, labels: ContactLabel[]): Promise<WebsiteFeature> {
    // Some featured items have no type, so recognise an event by its address.
    const [, eventId] = /events\/event\/(\d+)$/.exec(feature.pageUrl) ?? [];
    if (!eventId) return feature;

    const event = await this.events.getEventFixture(Number(eventId));
    if (!event) return { ...feature, content: event };

    const isMatch = event.eventType === 'Fixture';
    const team = isMatch
      ? labels.find(({ contactLabelId }) => contactLabelId === event.contactLabelIds[0])
      : undefined;
    return { ...feature, content: event, overideImageUrl: calcBackgroundImage(event, team) };
  }
}

/** Whether a featured item has started and hasn't expired yet. */
export function isActiveFeature({ activated, expiry }: WebsiteFeature): boolean {
  return activated > -1 && expiry > Date.now();
}

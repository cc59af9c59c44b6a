import { inject, Injectable } from '@angular/core';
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
import { followed } from './site-links';

/** Manages the features on the website's home page, and the members' requests for them. */
@Injectable({ providedIn: 'root' })
export class PromoteService {
  private readonly wss = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly labels = inject(ContactLabelService);
  private readonly events = inject(EventFixtureService);

  /**
   * Saves a feature. The id -1 creates a new one. If `before` is given, other people's changes since then are kept.
   * Throws a `RequestError` if the server refuses.
   */
  async requestFeature(websiteFeature: WebsiteFeature, before?: WebsiteFeature): Promise<WebsiteFeature> {
    const request = { websiteFeature, ...(before && { before }) };
    return (await this.wss.request('requestFeature', request)).websiteFeature;
  }

  /** Loads all features of the club. Throws if this fails. */
  async allFeatures(): Promise<WebsiteFeature[]> {
    return (await this.wss.request('findFeatures', {})).websiteFeatures;
  }

  /**
   * Loads all features, or only the active ones with their events. Returns an empty list on failure; the person has
   * seen an error then.
   */
  async findFeatures(onlyActive: boolean): Promise<WebsiteFeature[]> {
    const features = await toastOnError(this.toasts, this.allFeatures());
    if (!features) return [];
    return onlyActive ? this.withEvents(features.filter(isActive)) : features;
  }

  /** Adds the events that the features are about, and their pictures. */
  async withEvents(features: readonly WebsiteFeature[]): Promise<WebsiteFeature[]> {
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const prepared: WebsiteFeature[] = [];
    for (const feature of features) {
      prepared.push(await this.withEvent(feature, labels));
    }
    return prepared;
  }

  /** Updates the features of a page that has moved. Otherwise, the home page would hide them. */
  async follow(from: string, to: string): Promise<void> {
    const all = (await toastOnError(this.toasts, this.allFeatures())) || [];
    for (const one of all.filter(({ pageUrl }) => followed(pageUrl, from, to) !== pageUrl)) {
      await toastOnError(this.toasts, this.requestFeature({ ...one, pageUrl: to }, one));
    }
  }

  /** Removes all features from the home page. They are still listed as expired. */
  async clearReel(): Promise<void> {
    const now = Date.now();
    const shown = (await this.allFeatures()).filter((one) =>
      ['live', 'default'].includes(featureStateOf(one)),
    );
    for (const one of shown) {
      const activated = one.activated > -1 ? one.activated : one.requested;
      await this.requestFeature({ ...one, defaultOrderIndex: -1, activated, expiry: now });
    }
  }

  private async withEvent(feature: WebsiteFeature, labels: ContactLabel[]): Promise<WebsiteFeature> {
    // Features that webmasters add in the preview have no type, so recognise an event by its address.
    const [, id] = /events\/event\/(\d+)$/.exec(feature.pageUrl) ?? [];
    if (!id) return feature;

    const content = await this.events.getEventFixture(Number(id));
    if (!content) return { ...feature, content };

    const label =
      content.eventType === 'Fixture'
        ? labels.find(({ contactLabelId }) => contactLabelId === content.contactLabelIds[0])
        : undefined;
    return { ...feature, content, overideImageUrl: calcBackgroundImage(content, label) };
  }
}

/** Whether a feature is active, judging only by its times. */
export function isActive({ activated, expiry }: WebsiteFeature): boolean {
  return activated > -1 && expiry > Date.now();
}

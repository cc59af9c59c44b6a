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

/** What the first page of the club's website features, and what members would like to see there. */
@Injectable({ providedIn: 'root' })
export class PromoteService {
  private readonly wss = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly labels = inject(ContactLabelService);
  private readonly events = inject(EventFixtureService);

  /**
   * Stores a feature, or with the id -1 a new one. With `before`, what others changed since then stays. Fails with a
   * `RequestError` when the server refuses.
   */
  async requestFeature(websiteFeature: WebsiteFeature, before?: WebsiteFeature): Promise<WebsiteFeature> {
    const request = { websiteFeature, ...(before && { before }) };
    return (await this.wss.request('requestFeature', request)).websiteFeature;
  }

  /** All of the club's. Fails when they can't be had. */
  async allFeatures(): Promise<WebsiteFeature[]> {
    return (await this.wss.request('findFeatures', {})).websiteFeatures;
  }

  /** The same, or those that are live now, with their events. Empty after a failure, which the person is told. */
  async findFeatures(onlyActive: boolean): Promise<WebsiteFeature[]> {
    const features = await toastOnError(this.toasts, this.allFeatures());
    if (!features) return [];
    return onlyActive ? this.withEvents(features.filter(isActive)) : features;
  }

  /** The same with the events that they are about, and with these events' pictures. */
  async withEvents(features: readonly WebsiteFeature[]): Promise<WebsiteFeature[]> {
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const prepared: WebsiteFeature[] = [];
    for (const feature of features) {
      prepared.push(await this.withEvent(feature, labels));
    }
    return prepared;
  }

  /** Features of a page lead to its new address: else the first page would leave them out. */
  async follow(from: string, to: string): Promise<void> {
    const all = (await toastOnError(this.toasts, this.allFeatures())) || [];
    for (const one of all.filter(({ pageUrl }) => followed(pageUrl, from, to) !== pageUrl)) {
      await toastOnError(this.toasts, this.requestFeature({ ...one, pageUrl: to }, one));
    }
  }

  /** Leaves nothing on the first page. What was there stays among the expired ones. */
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
    // What webmasters add from the preview has no type.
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

/** Only its times decide. */
export function isActive({ activated, expiry }: WebsiteFeature): boolean {
  return activated > -1 && expiry > Date.now();
}

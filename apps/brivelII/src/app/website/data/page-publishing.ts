import { inject, Service } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { isPublicPage } from '@common/site-pages';
import type { PageTag, SitePage } from '@common/wire/website';
import { PublishService } from './publish.service';

/** A key that is the same for equal tags. */
export const tagKey = ({ type, tagTitle, tagDataId }: PageTag) =>
  tagDataId === null ? `${type}:${tagTitle}` : String(tagDataId);

/**
 * Publishes the page that is open in the page editor, and the lists in which it appears or appeared. Each editor
 * provides its own instance.
 */
@Service({ autoProvided: false })
export class PagePublishing {
  private readonly events = inject(EventFixtureService);
  private readonly publishing = inject(PublishService);

  private wasPublic = false;
  /** The tags of a public page when it was opened. Lists of articles with these tags may have to be published again. */
  private originalPublicTags: PageTag[] = [];

  /** Remembers who could read the page when it was opened. */
  rememberOriginal(page: SitePage | undefined): void {
    this.wasPublic = page?.data.visible === 'public';
    if (page?.lastPublishedTimestamp && isPublicPage(page)) {
      this.originalPublicTags = page.data.tags ?? [];
    }
  }

  /** Publishes a page if visitors can read it, or could before. `isQuiet` only shows errors. */
  async publish(page: SitePage, options: { isPublic: boolean; isQuiet: boolean }): Promise<void> {
    const { isPublic, isQuiet } = options;
    if (!isPublic && !this.wasPublic) return;

    const withoutPageItself = !isPublic;
    await this.publishing.publishRelative(this.withOriginalTags(page), withoutPageItself, { isQuiet });
    // Publish the event's page last, so that it doesn't link to a missing report.
    const eventId = page.data.eventFixtureId;
    if (eventId) {
      await this.events.publishFixture(eventId);
    }
  }

  /** Publishes the lists that contained the article before it became a draft again. */
  async removeDraftFromLists(page: SitePage, isPublic: boolean): Promise<void> {
    if (isPublic || this.wasPublic) {
      await this.publishListsOf(page);
      this.originalPublicTags = [];
    }
  }

  /** Removes the article from published lists that it no longer belongs to. The article itself isn't published. */
  async updateFormerLists(page: SitePage): Promise<void> {
    if (!this.originalPublicTags.length) return;

    const currentKeys = new Set(page.data.tags?.map(tagKey));
    const hasLostTag = this.originalPublicTags.some((tag) => !currentKeys.has(tagKey(tag)));
    if (hasLostTag || !isPublicPage(page)) {
      await this.publishListsOf(page);
    }
  }

  /**
   * Publishes the lists that contain the page, or contained it when the editor was opened. The page itself isn't
   * published.
   */
  private async publishListsOf(page: SitePage): Promise<void> {
    await this.publishing.publishListsOf(this.withOriginalTags(page));
  }

  private withOriginalTags(page: SitePage): SitePage {
    const tags = [...(page.data.tags ?? []), ...this.originalPublicTags];
    return { ...page, data: { ...page.data, tags } };
  }
}

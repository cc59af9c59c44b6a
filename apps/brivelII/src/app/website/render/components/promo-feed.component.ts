import { Component, computed, inject, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { isCancelled, isPublicEvent } from '@common/events';
import { isPublicPage } from '@common/site-pages';
import type { SitePage, WebsiteFeature } from '@common/wire/website';
import { featureImageUrl, featuresWithStatus, MAX_FEATURES } from '../../data/featured';
import { PromoteService } from '../../data/promote.service';
import { withoutLeadingSlash } from '../../data/site-links';
import { WebPagesService } from '../../data/web-pages.service';
import { waitForData } from '../loaded';
import { isPageWithoutRecord } from '../page-types';
import { cssPictureUrl, pageAddress } from '../site-address';
import { SitePartComponent } from '../site-component';
import { SiteLanguageService } from '../site-language.service';

interface FeaturedItem {
  title: string;
  subtext: string;
  cta: string;
  href: string;
  picture: string | null;
}

/**
 * The featured items on the home page. Items that a webmaster has approved come first, followed by the permanent ones.
 */
@Component({
  selector: 'app-promo-feed',
  template: `
    @if (reels().length) {
      <div class="promo {{ layout() }}">
        @for (reel of reels(); track $index) {
          <a [attr.href]="reel.href"
            ><div class="thumb" [style.background-image]="reel.picture"></div>
            <div class="des">
              <h2>{{ reel.title }}</h2>
              @if (reel.subtext) {
                <p>{{ reel.subtext }}</p>
              }
              @if (reel.cta) {
                <span class="more">{{ reel.cta }} <i class="icon-arrow-right"></i></span>
              }</div
          ></a>
        }
      </div>
    }
  `,
})
export class PromoFeedComponent extends SitePartComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly websiteFeatures = inject(PromoteService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly webPages = inject(WebPagesService);

  protected readonly reels = signal<FeaturedItem[]>([]);
  /** The layouts that the webmaster has chosen for phones and for wide screens. */
  protected readonly layout = computed(() => {
    const { mobileFeaturedReel, desktopFeaturedReel, notThumbSlider } = this.siteSettings();
    const layout = `phone-${mobileFeaturedReel || 'layered'} wide-${desktopFeaturedReel || 'layered'}`;
    return notThumbSlider ? `${layout} one-picture` : layout;
  });

  override async loadData(): Promise<void> {
    const [all, pages] = await Promise.all([
      this.websiteFeatures.loadAllFeatures(),
      waitForData(this.webPages.getViewAllPages(), 'The list of pages'),
    ]);
    const find = (url: string) =>
      pages.find((page) => withoutLeadingSlash(page.url) === withoutLeadingSlash(url));
    const found = await this.websiteFeatures.addEvents([
      ...featuresWithStatus('live', all),
      ...featuresWithStatus('default', all),
    ]);
    const shown = found
      // Leave out events that were deleted, unpublished or cancelled. Keep an event that couldn't be loaded.
      .filter(({ content }) => !content || (isPublicEvent(content) && !isCancelled(content)))
      .map((feature) => ({ feature, page: find(feature.pageUrl) }))
      .filter(({ feature, page }) => (page ? isPublicPage(page) : isPageWithoutRecord(feature.pageUrl)))
      .slice(0, MAX_FEATURES);
    const reels = shown.map(({ feature, page }) => this.toFeaturedItem(feature, page));
    const texts = await this.addressBook.removeMemberEmails(
      reels.flatMap(({ title, subtext }) => [title, subtext]),
    );
    this.reels.set(
      reels.map((reel, place) => ({
        ...reel,
        title: texts[place * 2] ?? '',
        subtext: texts[place * 2 + 1] ?? '',
      })),
    );
  }

  private toFeaturedItem(feature: WebsiteFeature, page: SitePage | undefined): FeaturedItem {
    const picture = featureImageUrl(feature, page, this.siteSettings().defaultHeaderImage);
    return {
      title: feature.title || page?.title || '',
      subtext: feature.subtext ?? page?.description ?? '',
      cta: feature.cta === 'Read more' ? this.siteLanguage.translate('Read more') : (feature.cta ?? ''),
      href: pageAddress(feature.pageUrl),
      picture: cssPictureUrl(picture),
    };
  }
}

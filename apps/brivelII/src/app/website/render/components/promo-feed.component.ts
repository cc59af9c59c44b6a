/*
 * Builds the row of featured links for the website. Loading fetches the saved features and the
 * list of pages, adds event details to the features, drops the ones that visitors shouldn't see
 * and cuts the rest to the maximum. Each remaining feature becomes a plain item with its text,
 * link and picture, and the texts then pass through the address book to remove members' email
 * addresses. Only this last result reaches the signal that the template reads, and with no items
 * the template renders nothing.
 */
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

/**
 * Values that are ready for the template. An empty subtext or cta leaves out its element, and a
 * null picture leaves the thumbnail without a background image.
 */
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
    // A missing or empty choice becomes 'layered'. With neither layout chosen, the classes are
    // "phone-layered wide-layered", and notThumbSlider adds " one-picture" to them.
    const layout = `phone-${mobileFeaturedReel || 'layered'} wide-${desktopFeaturedReel || 'layered'}`;
    return notThumbSlider ? `${layout} one-picture` : layout;
  });

  override async loadData(): Promise<void> {
    // Neither request needs the other, so they run at the same time. If either fails, loadData
    // fails too and the signal keeps its empty list.
    const [savedFeatures, pages] = await Promise.all([
      this.websiteFeatures.loadAllFeatures(),
      waitForData(this.webPages.getViewAllPages(), 'The list of pages'),
    ]);
    // The order matters, because the cut to MAX_FEATURES below drops items from the end: default
    // features go before live ones. Events must be added before the filter, as hasVisibleEvent
    // looks at the content of each feature.
    const features = await this.websiteFeatures.addEvents([
      ...featuresWithStatus('live', savedFeatures),
      ...featuresWithStatus('default', savedFeatures),
    ]);
    // The cut comes after both filters, so a hidden feature doesn't take up a place: if the first
    // one has a cancelled event, the next one moves up. A feature whose address matches no page
    // stays only if isPageWithoutRecord accepts that address.
    const visibleFeatures = features
      .filter(hasVisibleEvent)
      .map((feature) => ({ feature, page: findPage(pages, feature.pageUrl) }))
      .filter(({ feature, page }) => (page ? isPublicPage(page) : isPageWithoutRecord(feature.pageUrl)))
      .slice(0, MAX_FEATURES);
    const items = visibleFeatures.map(({ feature, page }) => this.toFeaturedItem(feature, page));
    this.reels.set(await this.removeMemberEmails(items));
  }

  private async removeMemberEmails(items: FeaturedItem[]): Promise<FeaturedItem[]> {
    const titles = items.map(({ title }) => title);
    const subtexts = items.map(({ subtext }) => subtext);
    // Titles and subtexts go through in one call, so the answer must keep their order and number.
    // With three items, texts 0 to 2 are the titles and 3 to 5 the subtexts, which puts the
    // subtext of item 1 at index 4.
    const texts = await this.addressBook.removeMemberEmails([...titles, ...subtexts]);
    return items.map((item, index) => ({
      ...item,
      title: texts[index] ?? '',
      subtext: texts[items.length + index] ?? '',
    }));
  }

  private toFeaturedItem(feature: WebsiteFeature, page: SitePage | undefined): FeaturedItem {
    // The fallbacks differ on purpose of their operators: an empty title is replaced by the title
    // of the page, but an empty subtext is kept and hides the paragraph. Only a null or undefined
    // subtext takes the page's description.
    const { title, subtext, cta = '', pageUrl } = feature;
    const picture = featureImageUrl(feature, page, this.siteSettings().defaultHeaderImage);
    // Only this exact label is translated. Any other text was entered for the feature and is shown
    // as it is.
    const isDefaultLabel = cta === 'Read more';
    return {
      title: title || page?.title || '',
      subtext: subtext ?? page?.description ?? '',
      cta: isDefaultLabel ? this.siteLanguage.translate('Read more') : cta,
      href: pageAddress(pageUrl),
      picture: cssPictureUrl(picture),
    };
  }
}

/** False for events that were deleted, unpublished or cancelled. An event that couldn't be loaded is still shown. */
const hasVisibleEvent = ({ content: event }: WebsiteFeature): boolean =>
  !event || (isPublicEvent(event) && !isCancelled(event));

/**
 * Both addresses lose their leading slash before they are compared, so "/news" and "news" count as
 * the same page. If several pages match, the first one wins.
 */
const findPage = (pages: readonly SitePage[], url: string): SitePage | undefined =>
  pages.find((page) => withoutLeadingSlash(page.url) === withoutLeadingSlash(url));

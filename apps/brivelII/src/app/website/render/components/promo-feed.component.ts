import { Component, computed, inject, signal } from '@angular/core';
import { isPublicPage } from '@common/site-pages';
import type { SitePage, WebsiteFeature } from '@common/wire/website';
import { featurePicture, featuresIn, REEL } from '../../data/featured';
import { PromoteService } from '../../data/promote.service';
import { plainAddress } from '../../data/site-links';
import { WebPagesService } from '../../data/web-pages.service';
import { loaded } from '../loaded';
import { cssPicture, pageAddress } from '../site-address';
import { SitePartComponent } from '../site-component';

interface Reel {
  title: string;
  subtext: string;
  href: string;
  picture: string | null;
}

/** What the first page features: what was accepted, and behind it what always stands there. Five at most. */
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
            </div></a
          >
        }
      </div>
    }
  `,
})
export class PromoFeedComponent extends SitePartComponent {
  private readonly features = inject(PromoteService);
  private readonly pages = inject(WebPagesService);

  protected readonly reels = signal<Reel[]>([]);
  /** As the webmaster chose it for phones and for wide screens. */
  protected readonly layout = computed(() => {
    const { mobileFeaturedReel, desktopFeaturedReel, notThumbSlider } = this.siteSettings();
    const layout = `phone-${mobileFeaturedReel || 'layered'} wide-${desktopFeaturedReel || 'layered'}`;
    return notThumbSlider ? `${layout} one-picture` : layout;
  });

  override async gather(): Promise<void> {
    const [all, active, pages] = await Promise.all([
      this.features.findFeatures(false),
      this.features.findFeatures(true),
      loaded(this.pages.getViewAllPages(), 'The list of pages'),
    ]);
    const find = (url: string) => pages.find((page) => plainAddress(page.url) === plainAddress(url));
    const shown = [...featuresIn('live', active), ...featuresIn('default', all)]
      .map((feature) => ({ feature, page: find(feature.pageUrl) }))
      .filter(({ page }) => !page || isPublicPage(page))
      .slice(0, REEL);
    this.reels.set(shown.map(({ feature, page }) => this.reel(feature, page)));
  }

  private reel(feature: WebsiteFeature, page: SitePage | undefined): Reel {
    const picture = featurePicture(feature, page, this.siteSettings().defaultHeaderImage);
    return {
      title: feature.title || page?.title || '',
      subtext: feature.subtext ?? page?.description ?? '',
      href: pageAddress(feature.pageUrl),
      picture: cssPicture(picture),
    };
  }
}

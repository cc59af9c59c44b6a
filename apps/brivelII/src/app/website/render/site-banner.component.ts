import { Component, computed, input } from '@angular/core';
import { contrastingTextColour, safeColour } from '@common/colours';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage, SiteSettings } from '@common/wire/website';
import { cssPictureUrl } from './site-address';
import { SiteHtmlPipe } from './site-html.pipe';

/**
 * The picture at the top of a page. If the page has none, the website's default picture or the club's picture is used.
 */
export function headerPictureUrl(
  page: Pick<SitePage, 'bannerImageUrl'>,
  { defaultHeaderImage }: SiteSettings,
  { bannerImage }: Pick<ClubRecord, 'bannerImage'>,
): string | undefined {
  // Some stored pages have the text "null" in place of a picture.
  const pagePicture = page.bannerImageUrl === 'null' ? '' : page.bannerImageUrl;
  return pagePicture || defaultHeaderImage || bannerImage || undefined;
}

/** The style of a title with its own background colour, for `[attr.style]`. */
export function titleStyle(tabColour: unknown): string | null {
  const colour = typeof tabColour === 'string' ? safeColour(tabColour) : undefined;
  if (!colour) return null;
  return `background-color: ${colour} !important; color: ${contrastingTextColour(colour)}`;
}

/** The title of a page on its picture. Anything inside this element is placed beside the title. */
@Component({
  selector: 'app-site-banner',
  imports: [SiteHtmlPipe],
  template: `
    <section class="about-banner" [style.background-image]="picture()" [style.--wide]="widePicture()">
      <div class="container">
        <div class="content">
          <div class="page-title">
            <h1><strong [innerHTML]="page().title | siteHtml"></strong></h1>
          </div>
          <ng-content />
        </div>
      </div>
    </section>
  `,
})
export class SiteBannerComponent {
  readonly page = input.required<SitePage>();
  readonly siteSettings = input.required<SiteSettings>();
  readonly club = input.required<ClubRecord>();
  private readonly pictureUrl = computed(() =>
    headerPictureUrl(this.page(), this.siteSettings(), this.club()),
  );
  protected readonly picture = computed(() => cssPictureUrl(this.pictureUrl()));
  protected readonly widePicture = computed(() => cssPictureUrl(this.pictureUrl(), 1440));
}

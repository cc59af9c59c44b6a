/*
 * Renders the menu links at the top of a page and, when it is placed as the home header, a larger
 * introduction below them. The path of this part decides which of the two applies. Loading goes in
 * steps: first the menu, then the list of pages, then the venues of the home page. Each step fills
 * its own signal, and the template shows a section only once its signal has a value, so other
 * pages never load the data of the introduction.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { toResizedImageUrl } from '@app/platform/data/urls';
import type { SiteHeader, SitePage } from '@common/wire/website';
import { SiteDraftService } from '../../data/site-draft.service';
import { WebMenuService } from '../../data/web-menu.service';
import { WebPagesService } from '../../data/web-pages.service';
import { waitForData } from '../loaded';
import { pictureSrcset } from '../site-address';
import { headerPictureUrl } from '../site-banner.component';
import { SitePartComponent } from '../site-component';
import { SiteLanguageService } from '../site-language.service';
import { createJoinButton, SiteLinksComponent } from '../site-links.component';
import { directionsUrl, type SiteVenue, SiteVenuesService } from '../site-venues.service';

/**
 * The links in the header. On the home page, they are followed by an introduction with the club's name, venue and a
 * link to join.
 */
@Component({
  selector: 'app-header',
  imports: [SiteLinksComponent],
  template: `
    @if (header(); as head) {
      <div class="header"><app-site-links [links]="head.menuLinks" [showLogIn]="head.showLogIn" /></div>
    }
    @if (home(); as page) {
      <div class="home-header" id="content">
        <div class="home-who">
          @if (crestUrl(); as source) {
            <img class="crest" [attr.src]="source" alt="" />
          }
          <h1 [class.long]="clubName().length > 24">{{ clubName() }}</h1>
          @if (page.description) {
            <p>{{ page.description }}</p>
          }
          @if (joinButton(); as button) {
            <a class="join" [attr.href]="button.href">{{ button.text }}</a>
          }
          @if (venue(); as place) {
            <a class="home-where" [attr.href]="directionsUrl(place)" target="_blank" rel="noopener"
              ><i class="icon-pin"></i
              ><span
                ><b>{{ place.venueName }}</b
                ><span>{{ venueAddress() }}</span></span
              ></a
            >
          }
        </div>
        @if (photoUrl(); as source) {
          <img
            class="home-photo"
            [attr.src]="largePictureUrl(source)"
            [attr.srcset]="pictureSrcset(source)"
            sizes="(min-width: 1000px) 58vw, 100vw"
            alt=""
          />
        }
      </div>
    }
  `,
})
export class HeaderComponent extends SitePartComponent {
  private readonly draft = inject(SiteDraftService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly menu = inject(WebMenuService);
  private readonly webPages = inject(WebPagesService);
  private readonly venues = inject(SiteVenuesService);

  protected readonly header = signal<SiteHeader | undefined>(undefined);
  protected readonly home = signal<SitePage | undefined>(undefined);
  protected readonly venue = signal<SiteVenue | undefined>(undefined);
  /**
   * Templates can only reach members of the class, so the two imported functions are exposed as
   * fields.
   */
  protected readonly directionsUrl = directionsUrl;
  protected readonly pictureSrcset = pictureSrcset;
  protected readonly largePictureUrl = (source: string) => toResizedImageUrl(source, 1440);

  /**
   * A heading set in the menu replaces the club's title, and an empty one falls back to it. The
   * template adds the class "long" above 24 characters, so a name of exactly 24 keeps the normal
   * style.
   */
  protected readonly clubName = computed(() => this.header()?.header || this.currentClub().title);
  protected readonly joinButton = computed(() => {
    const header = this.header();
    return header && createJoinButton(header, this.currentClub(), this.siteLanguage);
  });
  protected readonly crestUrl = computed(() => {
    const { groupIcon, branding } = this.currentClub();
    const source = groupIcon || branding.logo;
    return source && toResizedImageUrl(source, 240);
  });
  protected readonly photoUrl = computed(() => {
    // The substitute page without a banner only keeps the call valid while there is no home page.
    // The template reads this value inside the block for the home page, so the substitute's
    // picture isn't drawn.
    const page = this.home() ?? { bannerImageUrl: '' };
    return headerPictureUrl(page, this.siteSettings(), this.currentClub());
  });
  protected readonly venueAddress = computed(() => {
    const { address1, city, postCode } = this.venue() ?? {};
    // The order and form of town and postcode are left to the language service. If either the
    // street or this text is empty, the filter also removes the comma between them.
    const townAndPostcode = this.siteLanguage.townAndPostcode({ city, postCode });
    return [address1, townAndPostcode].filter(Boolean).join(', ');
  });

  override async loadData(): Promise<void> {
    const savedMenu = await waitForData(this.menu.getViewMenu(), 'The menu');
    this.header.set(this.draft.applyToMenu(savedMenu).header);
    // Everything after this check is only needed for the introduction. The menu links are already
    // set by then, so returning early leaves a complete header.
    const isHomeHeader = this.path().includes('home-header');
    if (!isHomeHeader) return;

    const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
    // The home page is recognised by the exact address "/". If no page has it, the signal stays
    // undefined and the introduction is left out, although the path asked for it.
    const homePage = pages.find(({ url }) => url === '/');
    this.home.set(homePage);
    if (homePage) {
      // Only the first venue is shown. An empty list gives undefined, which hides the link to
      // directions but keeps the rest of the introduction.
      const [firstVenue] = await this.venues.loadVenuesOfPage(homePage, this.currentClub());
      this.venue.set(firstVenue);
    }
  }
}

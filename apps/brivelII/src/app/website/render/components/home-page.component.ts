/*
 * Assembles the home page of a club's website from shared parts, such as the header, matches and
 * news, and from sections of its own: the club's text, the contact form, the venues and a social
 * media feed. The saved page data and the club's setup decide which sections appear, largely
 * through computed signals that the template and loadData both read. loadData fetches what the
 * visible sections need. It has to finish before `scripts` is called, because it stores the key
 * that the message form's scripts receive.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, signal } from '@angular/core';
import { EmailService } from '@app/shared/data/email.service';
import { siteContacts } from '../../data/email-lists';
import { savedPageData, type HomePageData } from '../../data/home-page';
import { WebPagesService } from '../../data/web-pages.service';
import { waitForData } from '../loaded';
import { RecaptchaKeyService } from '../recaptcha-key.service';
import { linkAddress } from '../site-address';
import { SitePageComponent } from '../site-component';
import { SiteFeedComponent } from '../site-feed.component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteHeadingComponent } from '../site-heading.component';
import { SiteHtmlPipe } from '../site-html.pipe';
import { messageFormScripts, SiteMessageFormComponent } from '../site-message-form.component';
import { siteScriptTag } from '../site-shell';
import { SiteVenueComponent } from '../site-venue.component';
import { SiteVenuesService, type SiteVenue } from '../site-venues.service';
import { SiteWordPipe } from '../site-word.pipe';
import { include } from '../template-tags';

/**
 * The `reach` block is declared once and placed in one of two spots. With the live games layout it
 * follows the text about the club. Otherwise it comes last, after the news and the Instagram
 * cards.
 */
@Component({
  selector: 'app-home-page',
  imports: [
    NgTemplateOutlet,
    SiteFeedComponent,
    SiteFrameComponent,
    SiteHeadingComponent,
    SiteHtmlPipe,
    SiteMessageFormComponent,
    SiteVenueComponent,
    SiteWordPipe,
  ],
  template: `
    <app-site-frame [header]="sharedParts.header" [pageClass]="club().club">
      {{ sharedParts.promoFeed }}
      @if (setup()?.liveGamesLayout) {
        <section class="section">
          <div class="caption">
            <app-site-heading text="ABOUT *{name}*" [name]="setup()?.liveGamesAboutName || club().title" />
            @if (liveGamesUrl(); as href) {
              <a [attr.href]="href"
                ><span class="dot live"></span> {{ 'Live Games' | siteWord }} &nbsp;&nbsp;<i
                  class="icon-arrow-right"
                ></i
              ></a>
            }
          </div>
          @if (data().showInfoText) {
            <div class="info-text bg-white" [innerHTML]="data().infoText | siteHtml"></div>
          }
        </section>
        <ng-container *ngTemplateOutlet="reach" />
      }
      @if (data().showSponsors) {
        <span>{{ sharedParts.headlineSponsors }}</span>
      }
      @if (showsMatches()) {
        <section class="section two">{{ sharedParts.upcoming }} {{ sharedParts.results }}</section>
      }
      @if (data().showNews !== false) {
        <span>{{ sharedParts.news }}</span>
      }
      @if (data().instaCards && data().instaCardsHandle; as handle) {
        <section class="section">
          <div class="caption">
            <app-site-heading text="Get *Social*" />
          </div>
          <app-site-feed network="instagram" [handle]="handle" [code]="data().instaCardsCode ?? ''" />
        </section>
      }
      @if (!setup()?.liveGamesLayout) {
        @if (data().showInfoText && data().infoText) {
          <section class="section" id="join">
            <div class="info-text bg-white" [innerHTML]="data().infoText | siteHtml"></div>
          </section>
        }
        <ng-container *ngTemplateOutlet="reach" />
      }
    </app-site-frame>
    <ng-template #reach>
      @if (columnCount()) {
        <section class="section" [class.two]="columnCount() > 1">
          @if (hasContactForm()) {
            <div>
              <div class="caption">
                <app-site-heading text="*Contact *us" />
              </div>
              <app-site-message-form [club]="club()" [dravoEncrypted]="dravoEncrypted()" />
            </div>
          }
          @if (data().showFindUs && locations().length) {
            <div>
              <div class="caption">
                <app-site-heading text="Find *us*" />
              </div>
              @for (place of locations(); track place.addressId) {
                <app-site-venue [venue]="place" />
              }
            </div>
          }
          @if (socialFeed(); as feed) {
            <div>
              <div class="caption">
                <app-site-heading text="*connect *with us" />
              </div>
              <app-site-feed [network]="feed.network" [handle]="feed.handle" />
            </div>
          }
        </section>
      }
    </ng-template>
  `,
})
export class HomePageComponent extends SitePageComponent {
  private readonly emails = inject(EmailService);
  private readonly webPages = inject(WebPagesService);
  private readonly recaptchaService = inject(RecaptchaKeyService);
  private readonly venues = inject(SiteVenuesService);

  readonly bodyClass = 'home-page';
  /**
   * HomeEventsComponent and LatestNewsComponent look for "homeUpcoming" and "latestHomeNews" in
   * their path, so these names have to stay the same in both places.
   */
  protected readonly sharedParts = {
    header: include('home-header'),
    promoFeed: include('promoFeed'),
    headlineSponsors: include('headlineSponsors'),
    upcoming: include('homeUpcoming'),
    results: include('homeResults'),
    news: include('latestHomeNews'),
  };
  protected readonly data = computed((): HomePageData => {
    // Saved match settings count as the sign of a configured page, whose data is used unchanged.
    // Otherwise the saved values are spread last, so they override the defaults: with only
    // `showFindUs: false` saved, the venues are off and `showContactUs` stays on.
    const data = savedPageData(this.page());
    if (data.fixturesResults) return data;
    // The default settings, until the webmaster configures the page.
    return { showSponsors: false, showFindUs: true, showContactUs: true, ...data };
  });
  /**
   * A page without match settings shows the matches. They are hidden once `show` is saved as
   * false.
   */
  protected readonly showsMatches = computed(() => savedPageData(this.page()).fixturesResults?.show ?? true);
  protected readonly setup = computed(() => this.club().sitesData?.setup);
  protected readonly liveGamesUrl = signal<string | null>(null);
  protected readonly locations = signal<SiteVenue[]>([]);
  protected readonly dravoEncrypted = signal('');
  /**
   * Stays empty if there is no contact form. The template doesn't read it, so it needn't be a
   * signal.
   */
  private recaptchaKey = '';

  /** The social media account to show. If none was entered for the home page, the club's account is used. */
  protected readonly socialFeed = computed(() => {
    const { showTwitter: showsFeed, feedChoice, twitterHandle, instagramHandle } = this.data();
    if (!showsFeed) return undefined;

    const clubAccounts = this.siteSettings().socialAccounts;
    const isInstagram = feedChoice === 'instagram';
    // The fallback stays within the chosen network. If Instagram is chosen and its handle is an
    // empty string, the club's Instagram account is used, even if a Twitter handle was entered. A
    // feed choice other than "instagram" means Twitter.
    const handle = isInstagram
      ? instagramHandle || clubAccounts?.Instagram
      : twitterHandle || clubAccounts?.twitter;
    if (!handle) return undefined;
    return { network: isInstagram ? ('instagram' as const) : ('twitter' as const), handle };
  });
  /**
   * Whether the contact form is shown. It is hidden if the club has no email address for messages, or if the home page
   * shows live games.
   */
  protected readonly hasContactForm = computed(() => {
    const hasAddress = siteContacts(this.club()).length > 0;
    const showsLiveGames = !!this.setup()?.liveGamesLayout;
    return !!this.data().showContactUs && hasAddress && !showsLiveGames;
  });
  protected readonly columnCount = computed(() => {
    // These conditions have to match those in the `reach` block. A form and a feed without venues
    // give 2, which adds the class `two`. With 0, the whole section is left out.
    const hasVenues = !!this.data().showFindUs && this.locations().length > 0;
    const columns = [this.hasContactForm(), hasVenues, !!this.socialFeed()];
    return columns.filter(Boolean).length;
  });

  override async loadData(): Promise<void> {
    // Only the live games layout links to the live games page, so the other layout doesn't have to
    // wait for the list of pages.
    if (this.setup()?.liveGamesLayout) {
      const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
      const liveGamesPage = pages.find(({ template }) => template === 'LiveGames');
      this.liveGamesUrl.set(linkAddress({ page: liveGamesPage?.url }));
    }
    // If this finds no venues, the "Find us" column is hidden even though the setting is on.
    if (this.data().showFindUs) {
      this.locations.set(await this.venues.loadVenuesOfPage(this.page(), this.club()));
    }
    // The encrypted id and the key are used for the message form alone, so they aren't requested
    // when the form is hidden.
    if (this.hasContactForm()) {
      this.dravoEncrypted.set(await this.emails.getEmbedEncryptedId(this.club().dravoVoucherId));
      this.recaptchaKey = await this.recaptchaService.getKey(this.club(), this.preview());
    }
  }

  override scripts(): string {
    // The script for the tabs is included with or without the form. The form's scripts need the
    // key from loadData, and would get an empty one if this method ran earlier.
    const tabsScript = siteScriptTag('tabs');
    return this.hasContactForm() ? tabsScript + messageFormScripts(this.recaptchaKey) : tabsScript;
  }
}

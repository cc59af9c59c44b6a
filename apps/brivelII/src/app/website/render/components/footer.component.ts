/*
 * Renders the links, social accounts, notice and closing line at the bottom of a page. The links
 * and the choice of social accounts come from the saved menu with the draft applied to it, which
 * loadData puts into one signal; the club's name, crest, sport and notice come from the club
 * itself. Parts that depend on the menu stay hidden until that signal is set. The notice is
 * checked both while rendering and again by template code in the finished page.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { Environment } from '@common/environment';
import type { SiteFooter } from '@common/wire/website';
import { SiteDraftService } from '../../data/site-draft.service';
import { WebMenuService } from '../../data/web-menu.service';
import { waitForData } from '../loaded';
import { SitePartComponent } from '../site-component';
import { SiteLanguageService } from '../site-language.service';
import { createJoinButton, SiteLinksComponent, socialLinks } from '../site-links.component';
import { SiteWordPipe } from '../site-word.pipe';
import { templateTag } from '../template-tags';

/** The footer of every page. */
@Component({
  selector: 'app-footer',
  imports: [SiteLinksComponent, SiteWordPipe],
  template: `
    <footer class="footer">
      @if (ticker(); as line) {
        {{ line.ifShown }}
        <p class="footer-ticker">{{ line.text }}</p>
        {{ line.end }}
      }
      <div class="footer-club">
        @if (crestUrl(); as source) {
          <img [attr.src]="source" alt="" />
        }
        <span>{{ currentClub().title }}</span>
      </div>
      <div class="footer-links">
        @if (footer()?.colOneLinks; as links) {
          @if (links.length) {
            <div><app-site-links [links]="links" /></div>
          }
        }
        @if (footer()?.colTwoLinks?.length || footer()?.showLogIn || joinButton()) {
          <div>
            <app-site-links [links]="footer()?.colTwoLinks ?? []" [showLogIn]="!!footer()?.showLogIn" />
            @if (joinButton(); as button) {
              <a [attr.href]="button.href">{{ button.text }}</a>
            }
          </div>
        }
      </div>
      @if (visibleSocialLinks().length) {
        <div class="socials">
          @for (account of visibleSocialLinks(); track account.name) {
            <a
              [attr.href]="account.href"
              [attr.title]="
                'Visit {club} on {network}' | siteWord: { club: currentClub().title, network: account.name }
              "
              [attr.aria-label]="
                'Visit {club} on {network}' | siteWord: { club: currentClub().title, network: account.name }
              "
              ><i [class]="account.icon"></i
            ></a>
          }
        </div>
      }
      @if (isBrivelSite()) {
        <a class="footer-forecast" [attr.href]="forecastUrl">
          <img class="crest" [attr.src]="forecastPictureUrl" alt="" />
          <span>
            <b>{{ 'Get a fundraising forecast' | siteWord }}</b>
            <span>{{ forecastText | siteWord }}</span>
          </span>
          <img [attr.src]="forecastPictureUrl" alt="" />
        </a>
      }
      <p class="footer-end">{{ sportName() && sportName() + ' · ' }}© {{ year }} {{ currentClub().title }}</p>
    </footer>
  `,
})
export class FooterComponent extends SitePartComponent {
  private readonly draft = inject(SiteDraftService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly menu = inject(WebMenuService);
  private readonly generalUtils = inject(GeneralUtilsService);

  protected readonly footer = signal<SiteFooter | undefined>(undefined);
  /**
   * Undefined until the menu has loaded. The second column of links is also shown when this button
   * is its only content.
   */
  protected readonly joinButton = computed(() => {
    const footer = this.footer();
    return footer && createJoinButton(footer, this.currentClub(), this.siteLanguage);
  });
  protected readonly crestUrl = computed(() => {
    const { groupIcon, branding } = this.currentClub();
    // The group icon wins over the logo. If both are empty, the template leaves out the image.
    const source = groupIcon || branding.logo;
    return source && toResizedImageUrl(source, 240);
  });
  protected readonly visibleSocialLinks = computed(() => {
    const settings = this.footer()?.socialLinks;
    // The keys must match the names that socialLinks returns, because the filter looks up each
    // account by its name. Without settings, every value is undefined and no account is shown.
    const isVisible = {
      Facebook: settings?.showFacebook,
      Twitter: settings?.showTwitter,
      Instagram: settings?.showInstagram,
    };
    return socialLinks(this.siteSettings()).filter(({ name }) => isVisible[name]);
  });
  /** The club's notice, if it is also meant for the website and hasn't expired. */
  protected readonly ticker = computed(() => {
    const notice = this.currentClub().partnerData?.alertTicker;
    // A missing or unreadable expiry becomes NaN, and NaN > Date.now() is false, so such a notice
    // is hidden. The conversion also matters because the value is written into template code
    // below: only a number can end up there, never text from the notice. An expiry of
    // "1750000000000.7" is written as 1750000000000.
    const expiresAt = Math.floor(Number(notice?.expiry));
    const isVisible = !!notice?.onWeb && expiresAt > Date.now();
    if (!isVisible) return undefined;

    // The sites server runs this check for each visitor, so that the notice disappears without publishing the website
    // again.
    const ifShown = templateTag(`<% if (Date.now() < ${expiresAt}) { %>`);
    // The opening tag leaves a brace open that the end tag closes. The template must therefore
    // output both, with the notice between them; leaving out one of them would break the code of
    // the page.
    return { text: notice.text, ifShown, end: templateTag('<% } %>') };
  });
  /** True on Brivel's own website, which invites other clubs to join. */
  protected readonly isBrivelSite = computed(
    () => this.currentClub().dravoVoucherId === Environment.brivelDravoVoucherId,
  );
  protected readonly forecastText =
    "See a full breakdown of how your club could increase it's revenue with minimal outlay";
  /** The name of the club's sport, or an empty text if it is unknown. */
  protected readonly sportName = computed(() => {
    const name = this.generalUtils.getSportNameFromSportCodeId(this.currentClub().sportCodeId);
    const hasSport = !this.isBrivelSite() && name !== 'Other';
    return hasSport ? this.siteLanguage.translateIfKnown(name) : '';
  });
  protected readonly forecastUrl = `${Environment.webAppBaseAddress}/fundraising/forecast`;
  protected readonly forecastPictureUrl = `${Environment.webAppBaseAddress}/assets/gfx/brivel-fundraising.svg`;
  /**
   * Read once when the footer is created, so a rendered page keeps the year in which it was
   * rendered.
   */
  protected readonly year = new Date().getFullYear();

  override async loadData(): Promise<void> {
    // The draft is applied on top of the saved menu, so that changes in the draft appear in the
    // footer. HeaderComponent does the same for its own half of the menu.
    const savedMenu = await waitForData(this.menu.getViewMenu(), 'The menu');
    this.footer.set(this.draft.applyToMenu(savedMenu).footer);
  }
}

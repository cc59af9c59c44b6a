import { Component, computed, inject, signal } from '@angular/core';
import { toResizedImageUrl } from '@app/platform/data/urls';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { Environment } from '@common/environment';
import type { SiteFooter } from '@common/wire/website';
import { SiteDraftService } from '../../data/site-draft.service';
import { WebMenuService } from '../../data/web-menu.service';
import { loaded } from '../loaded';
import { SitePartComponent } from '../site-component';
import { SiteLanguageService } from '../site-language.service';
import { joinButton, SiteLinksComponent, socialLinks } from '../site-links.component';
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
        @if (crest(); as source) {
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
        @if (footer()?.colTwoLinks?.length || footer()?.showLogIn || join()) {
          <div>
            <app-site-links [links]="footer()?.colTwoLinks ?? []" [showLogIn]="!!footer()?.showLogIn" />
            @if (join(); as button) {
              <a [attr.href]="button.href">{{ button.text }}</a>
            }
          </div>
        }
      </div>
      @if (socials().length) {
        <div class="socials">
          @for (account of socials(); track account.name) {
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
      @if (isProduct()) {
        <a class="footer-forecast" [attr.href]="forecast">
          <img class="crest" [attr.src]="forecastPicture" alt="" />
          <span>
            <b>{{ 'Get a fundraising forecast' | siteWord }}</b>
            <span>{{ forecastText | siteWord }}</span>
          </span>
          <img [attr.src]="forecastPicture" alt="" />
        </a>
      }
      <p class="footer-end">{{ sport() && sport() + ' · ' }}© {{ year }} {{ currentClub().title }}</p>
    </footer>
  `,
})
export class FooterComponent extends SitePartComponent {
  private readonly draft = inject(SiteDraftService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly menu = inject(WebMenuService);
  private readonly generalUtils = inject(GeneralUtilsService);

  protected readonly footer = signal<SiteFooter | undefined>(undefined);
  protected readonly join = computed(() => {
    const footer = this.footer();
    return footer && joinButton(footer, this.currentClub(), this.siteLanguage);
  });
  protected readonly crest = computed(() => {
    const { groupIcon, branding } = this.currentClub();
    const source = groupIcon || branding.logo;
    return source && toResizedImageUrl(source, 240);
  });
  protected readonly socials = computed(() => {
    const shown = this.footer()?.socialLinks;
    const isOn = {
      Facebook: shown?.showFacebook,
      Twitter: shown?.showTwitter,
      Instagram: shown?.showInstagram,
    };
    return socialLinks(this.siteSettings()).filter(({ name }) => isOn[name]);
  });
  /** The club's notice, if it is also meant for the website and hasn't expired. */
  protected readonly ticker = computed(() => {
    const ticker = this.currentClub().partnerData?.alertTicker;
    const until = Math.floor(Number(ticker?.expiry));
    if (!ticker?.onWeb || !(until > Date.now())) return undefined;
    // The sites server runs this check for each visitor, so that the notice disappears without publishing the website
    // again.
    const ifShown = templateTag(`<% if (Date.now() < ${until}) { %>`);
    return { text: ticker.text, ifShown, end: templateTag('<% } %>') };
  });
  /** True on Brivel's own website, which invites other clubs to join. */
  protected readonly isProduct = computed(
    () => this.currentClub().dravoVoucherId === Environment.brivelDravoVoucherId,
  );
  protected readonly forecastText =
    "See a full breakdown of how your club could increase it's revenue with minimal outlay";
  /** The name of the club's sport, or an empty text if it is unknown. */
  protected readonly sport = computed(() => {
    const name = this.generalUtils.getSportNameFromSportCodeId(this.currentClub().sportCodeId);
    return this.isProduct() || name === 'Other' ? '' : this.siteLanguage.wordFor(name);
  });
  protected readonly forecast = `${Environment.webAppBaseAddress}/fundraising/forecast`;
  protected readonly forecastPicture = `${Environment.webAppBaseAddress}/assets/gfx/brivel-fundraising.svg`;
  protected readonly year = new Date().getFullYear();

  override async gather(): Promise<void> {
    this.footer.set(this.draft.applyToMenu(await loaded(this.menu.getViewMenu(), 'The menu')).footer);
  }
}

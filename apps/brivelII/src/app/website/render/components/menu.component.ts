/*
 * Renders the site's menu twice from the same data: as a bar, and in a panel that opens with a
 * button. loadData combines the saved menu with the draft and the current teams, and stores the
 * result in one signal, from which the entries, the header settings and the join button are
 * computed. Both copies use the `entries` template, which calls itself for sub-entries, so menus
 * can be nested. The nested call doesn't pass `top`, so a link to the home page gets the class
 * `isExtraHome` at the top level only.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { toResizedImageUrl } from '@app/platform/data/urls';
import type { MenuItem, SiteMenu } from '@common/wire/website';
import { SiteDraftService } from '../../data/site-draft.service';
import { WebMenuService } from '../../data/web-menu.service';
import { waitForData } from '../loaded';
import { updateTeamEntries } from '../menu-teams';
import { linkAddress, pageAddress } from '../site-address';
import { SitePartComponent } from '../site-component';
import { SiteHtmlPipe } from '../site-html.pipe';
import { SiteLanguageService } from '../site-language.service';
import { createJoinButton, SiteLinksComponent, socialLinks } from '../site-links.component';
import { SiteWordPipe } from '../site-word.pipe';

/** The menu at the top of every page. On phones, it is hidden behind a button. */
@Component({
  selector: 'app-menu',
  imports: [NgTemplateOutlet, SiteHtmlPipe, SiteLinksComponent, SiteWordPipe],
  template: `
    <header class="menu">
      <a class="skip" href="#content">{{ 'Skip to the content' | siteWord }}</a>
      <a class="menu-club" [attr.href]="home">
        @if (crestUrl(); as source) {
          <img [attr.src]="source" alt="" />
        }
        <span [class.long]="clubName().length > 24">{{ clubName() }}</span>
      </a>
      <nav class="menu-bar" [attr.aria-label]="'Main' | siteWord">
        <ul>
          <ng-container
            [ngTemplateOutlet]="entries"
            [ngTemplateOutletContext]="{ $implicit: mainMenu(), top: true }"
          />
        </ul>
      </nav>
      @if (joinButton(); as button) {
        <a class="join" [attr.href]="button.href">{{ button.text }}</a>
      }
      @if (hasPanel()) {
        <details class="menu-panel">
          <summary><i class="icon-menu"></i>{{ 'Menu' | siteWord }}</summary>
          <nav [attr.aria-label]="'Menu' | siteWord">
            <ul>
              <ng-container
                [ngTemplateOutlet]="entries"
                [ngTemplateOutletContext]="{ $implicit: mainMenu(), top: true }"
              />
              @for (link of header()?.menuLinks; track $index) {
                @if (address(link); as href) {
                  <li>
                    <a [attr.href]="href"><span [innerHTML]="link.anchorText | siteHtml"></span></a>
                  </li>
                }
              }
              @if (header()?.showLogIn) {
                <li><app-site-links [links]="[]" [showLogIn]="true" /></li>
              }
            </ul>
            @if (socials().length) {
              <div class="socials">
                @for (account of socials(); track account.name) {
                  <a
                    [attr.href]="account.href"
                    [attr.title]="
                      'Visit {club} on {network}'
                        | siteWord: { club: currentClub().title, network: account.name }
                    "
                    [attr.aria-label]="
                      'Visit {club} on {network}'
                        | siteWord: { club: currentClub().title, network: account.name }
                    "
                    ><i [class]="account.icon"></i
                  ></a>
                }
              </div>
            }
          </nav>
        </details>
      }
    </header>

    <ng-template #entries let-items let-top="top">
      @for (item of items; track $index) {
        <li [class.has-menu]="item.subMenuItems?.length" [class.isExtraHome]="top && item.page === '/'">
          <a [attr.href]="entryUrl(item)" [attr.target]="item.externalDestination ? '_blank' : ''"
            ><span [innerHTML]="item.anchorText | siteHtml"></span>
            @if (item.subMenuItems?.length) {
              <i class="icon-caret-down"></i>
            }
          </a>
          @if (item.subMenuItems?.length) {
            <div class="sub-menu">
              <div class="sub-head">
                <span [innerHTML]="item.anchorText | siteHtml"></span><b><i class="icon-caret-right"></i></b
                ><b><i class="icon-menu"></i></b>
              </div>
              <ul>
                <ng-container
                  [ngTemplateOutlet]="entries"
                  [ngTemplateOutletContext]="{ $implicit: item.subMenuItems }"
                />
              </ul>
            </div>
          }
        </li>
      }
    </ng-template>
  `,
})
export class MenuComponent extends SitePartComponent {
  private readonly draft = inject(SiteDraftService);
  private readonly labels = inject(ContactLabelService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly menus = inject(WebMenuService);

  /**
   * Undefined until loadData has finished, or if there is no menu. The values computed from it
   * then fall back to an empty list, the club's title or nothing.
   */
  private readonly menu = signal<SiteMenu | undefined>(undefined);
  protected readonly mainMenu = computed(() => this.menu()?.mainMenu ?? []);
  protected readonly header = computed(() => this.menu()?.header);
  /**
   * An empty title in the menu's header also falls back to the club's title. In the template, a
   * name of more than 24 characters gets the class `long`.
   */
  protected readonly clubName = computed(() => this.header()?.header || this.currentClub().title);
  protected readonly joinButton = computed(() => {
    const header = this.header();
    return header && createJoinButton(header, this.currentClub(), this.siteLanguage);
  });
  protected readonly crestUrl = computed(() => {
    const { groupIcon, branding } = this.currentClub();
    // The group icon takes precedence over the logo. If both are empty, the empty value is
    // returned without being turned into an image address, and the template leaves out the image.
    const source = groupIcon || branding.logo;
    return source && toResizedImageUrl(source, 240);
  });
  protected readonly socials = computed(() => socialLinks(this.siteSettings()));
  /** Whether there is anything in the menu. It is empty if the club has no website and only publishes events. */
  protected readonly hasPanel = computed(() => {
    // The empty object lets these values be read before the menu has loaded.
    const { menuLinks, showLogIn } = this.header() ?? {};
    const hasLinks = this.mainMenu().length > 0 || !!menuLinks?.length;
    // One of these is enough: a club with a social media account but no menu entries still gets
    // the panel. The join button doesn't count, because it is placed outside the panel.
    return hasLinks || !!showLogIn || this.socials().length > 0;
  });
  protected readonly home = pageAddress('/');
  /**
   * A template can't use an imported function directly, so it is made available as a member. Links
   * in the panel for which it gives no address are left out.
   */
  protected readonly address = linkAddress;

  override async loadData(): Promise<void> {
    const savedMenu = await waitForData(this.menus.getViewMenu(), 'The menu');
    // The draft is applied before the team entries are updated, so that entries from the draft go
    // through the update too.
    const menu = this.draft.applyToMenu(savedMenu);
    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    // The signal is set once, after both steps, so the half-prepared menu is never shown. If there
    // is no menu, updateTeamEntries isn't called.
    this.menu.set(menu && { ...menu, mainMenu: updateTeamEntries(menu.mainMenu, labels) });
  }

  /** The address that a menu entry leads to. An entry with sub-entries leads nowhere, because a click only opens them. */
  protected entryUrl(item: MenuItem): string | null {
    // An entry with the page "/teams" and two sub-entries gets "#", although it has a page of its
    // own. An empty list of sub-entries has the length 0 and counts as none, so that entry gets
    // its normal address.
    const hasSubEntries = !!item.subMenuItems?.length;
    return hasSubEntries ? '#' : linkAddress(item);
  }
}

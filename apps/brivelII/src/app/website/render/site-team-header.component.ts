/*
 * Draws the banner of a team's pages and the tabs that lead from one page to another. The tabs are
 * derived from the team's `sitesData` and the current sub-page, and both the menus and the name of
 * the current tab read that one list. The template places the same menu three times: in the
 * banner, where an icon replaces the first tab's text, and twice in the bar below.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input } from '@angular/core';
import type { ContactLabel } from '@common/wire/contacts';
import { cssPictureUrl, pageAddress } from './site-address';
import { SiteHtmlPipe } from './site-html.pipe';
import { SiteLanguageService } from './site-language.service';
import type { SiteWord } from './site-words';

/** The additional pages of a team. */
export type TeamSubPage = 'calendar' | 'news' | 'squad';

/**
 * The id 12 alone gives "teams/team/12", and with "squad" it gives "teams/team/12/squad".
 * `SiteTeamsService.loadPublicTeam` reads the first digits of such a path as the id, so no other
 * digits may come before it.
 */
export function teamPath(contactLabelId: number, subPage?: TeamSubPage): string {
  const teamPage = `teams/team/${contactLabelId}`;
  return subPage ? `${teamPage}/${subPage}` : teamPage;
}

/**
 * `name` is already translated. The template tracks the tabs by it, so the tabs of a team need
 * different names.
 */
interface Tab {
  name: string;
  href: string;
  isCurrent: boolean;
}

/** The name of a team on its picture, with links to the team's pages. */
@Component({
  selector: 'app-site-team-header',
  imports: [NgTemplateOutlet, SiteHtmlPipe],
  template: `
    <section class="team-banner" [style.background-image]="background()" [style.--wide]="wideBackground()">
      <div class="container">
        <div class="content">
          <div class="page-title"><h1 [innerHTML]="contactLabel().name | siteHtml"></h1></div>
        </div>
      </div>
      <ng-container [ngTemplateOutlet]="menu" [ngTemplateOutletContext]="{ withIcon: true }" />
      <p class="team-now">{{ currentTabName() }} <i class="icon-caret-down"></i></p>
    </section>
    <div class="team-nav">
      <p class="team-now">
        <span [innerHTML]="contactLabel().name | siteHtml"></span> {{ currentTabName() }}
      </p>
      <ng-container [ngTemplateOutlet]="menu" />
      <ng-container [ngTemplateOutlet]="menu" />
    </div>

    <ng-template #menu let-withIcon="withIcon">
      <ul class="team-tabs">
        @for (tab of tabs(); track tab.name; let first = $first) {
          <li>
            <a
              [attr.href]="tab.href"
              [attr.aria-current]="tab.isCurrent ? 'page' : null"
              [attr.aria-label]="withIcon && first ? tab.name : null"
            >
              @if (withIcon && first) {
                <i class="icon-home"></i>
              } @else {
                {{ tab.name }}
              }
            </a>
          </li>
        }
      </ul>
    </ng-template>
  `,
})
export class SiteTeamHeaderComponent {
  private readonly siteLanguage = inject(SiteLanguageService);

  readonly contactLabel = input.required<ContactLabel>();
  /**
   * Undefined stands for the team's main page and makes the "Home" tab the current one.
   */
  readonly subPage = input<TeamSubPage>();
  readonly picture = input<string>();

  protected readonly background = computed(() => cssPictureUrl(this.picture()));
  protected readonly wideBackground = computed(() => cssPictureUrl(this.picture(), 1440));
  protected readonly tabs = computed((): Tab[] => {
    // A team without `sitesData` has just the "Home" tab.
    const { hasCalendar, hasNews, hasSquad } = this.contactLabel().sitesData ?? {};
    // "Home" has to stay first, because the banner's menu shows the home icon for whichever tab is
    // first.
    const tabs = [this.createTab('Home')];
    if (hasCalendar) {
      tabs.push(this.createTab('Calendar', 'calendar'));
    }
    if (hasNews) {
      tabs.push(this.createTab('News', 'news'));
    }
    if (hasSquad) {
      tabs.push(this.createTab('Squad', 'squad'));
    }
    return tabs;
  });
  /**
   * Empty if the current page has no tab, for example on "news" while `hasNews` is off.
   */
  protected readonly currentTabName = computed(() => this.tabs().find((tab) => tab.isCurrent)?.name ?? '');

  /**
   * Without `subPage`, the tab leads to the main page and is current when the component's own
   * `subPage` is undefined too.
   */
  private createTab(name: SiteWord, subPage?: TeamSubPage): Tab {
    return {
      name: this.siteLanguage.translate(name),
      href: pageAddress(teamPath(this.contactLabel().contactLabelId, subPage)),
      isCurrent: this.subPage() === subPage,
    };
  }
}

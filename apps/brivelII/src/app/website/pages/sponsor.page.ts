/*
 * Offers the choice between sponsor groups and turns it into a route. The URL is the single record
 * of the selection: choosing an entry navigates, the finished navigation updates a URL signal, and
 * the highlighted group is read back from that. One menu template serves both layouts, alone on a
 * small screen and next to a nested router outlet on a wide one. Entering the wide layout without
 * a group opens the headline sponsors.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, startWith } from 'rxjs';
import { SiteHeadComponent } from '../components/site-head.component';
import { SiteTourService } from '../data/site-tour.service';
import { type SponsorGroup, sponsorGroups } from '../data/sponsor-group';
import { SponsorsService } from '../data/sponsors.service';

/** Lists the two groups of sponsors. On a wide screen, the selected group is shown beside them. */
@Component({
  selector: 'app-sponsor',
  imports: [ionic, NgTemplateOutlet, SiteHeadComponent, TranslatePipe],
  template: `
    @if (isMobile) {
      <ng-container [ngTemplateOutlet]="menu" />
    } @else {
      <div class="panes" [class.open]="!!group()">
        <div class="ion-page"><ng-container [ngTemplateOutlet]="menu" /></div>
        <ion-router-outlet [animated]="false" />
      </div>
    }
    <ng-template #menu>
      <ion-header>
        <app-site-head
          heading="website.sponsorPage.heading"
          tutorial="ADD_SPONSORS"
          [parentTitle]="parentUrl.includes('/manage') ? 'tabs.manage' : 'website.heading'"
          [defaultBackUrl]="parentUrl"
        />
      </ion-header>
      <ion-content>
        <p class="soft">{{ 'website.sponsorPage.value' | translate }}</p>
        <ion-list [attr.aria-label]="'website.sponsorPage.sponsors' | translate">
          @for (entry of sponsorGroups; track entry) {
            <ion-item
              button
              [attr.aria-current]="entry === group() ? 'true' : null"
              (click)="navigateTo(entry)"
            >
              <ion-icon slot="start" [name]="entry === 'headline' ? 'star-outline' : 'ribbon-outline'" />
              <ion-label>{{ 'website.sponsorPage.' + entry | translate }}</ion-label>
              <span slot="end" class="soft">{{ sponsorLists()?.[entry]?.length }}</span>
            </ion-item>
          }
          @if (isMobile) {
            <ion-item button (click)="tours.showTutorial('ADD_SPONSORS')">
              <ion-icon slot="start" name="help-circle-outline" />
              <ion-label>{{ 'website.sponsorPage.tutorial' | translate }}</ion-label>
            </ion-item>
          }
        </ion-list>
      </ion-content>
    </ng-template>
  `,
})
export class SponsorPage {
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly router = inject(Router);
  protected readonly tours = inject(SiteTourService);

  /**
   * Whether this page was opened on a small screen. It keeps its layout when the window changes, because phones and
   * wide screens have different routes.
   */
  protected readonly isMobile = this.resolution.isMobileResolution;
  protected readonly sponsorGroups = sponsorGroups;
  /**
   * Undefined until the first lists arrive, so the template reads it with optional chaining and
   * shows no count until then.
   */
  protected readonly sponsorLists = toSignal(inject(SponsorsService).getViewAllSponsors());
  /**
   * Router events do not replay a navigation that has already finished. Starting with the present
   * URL fills that gap, and also provides the immediate value that requireSync demands.
   */
  private readonly currentUrl = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      map(({ urlAfterRedirects }) => urlAfterRedirects),
      startWith(this.router.url),
    ),
    { requireSync: true },
  );
  /**
   * Takes the word after "/open/" or "/open-md/". For example,
   * "/app/website/sponsors/open-md/headline" gives "headline", while "/app/website/sponsors" has
   * no match and gives undefined, meaning that no group is selected.
   */
  protected readonly group = computed(() => /\/open(?:-md)?\/(\w+)/.exec(this.currentUrl())?.[1]);
  private readonly sponsorsUrl = this.router.url.includes('/manage/')
    ? '/app/manage/sponsors'
    : '/app/website/sponsors';
  /**
   * Dropping the last segment gives the page to go back to: "/app/manage/sponsors" becomes
   * "/app/manage".
   */
  protected readonly parentUrl = this.sponsorsUrl.replace('/sponsors', '');

  /**
   * Ionic calls this each time the page has become active, not just the first time. Checking for a
   * selected group keeps a later entry, or a direct link to the secondary group, from being sent
   * to the headline group.
   */
  async ionViewDidEnter(): Promise<void> {
    const isWideScreen = this.resolution.isLarge.value;
    const hasSelectedGroup = !!this.group();
    if (isWideScreen && !hasSelectedGroup) {
      await this.navigateTo('headline');
    }
  }

  /**
   * The path must match the layout chosen at creation: "open" for the small-screen page, "open-md"
   * for the pane beside the menu. Both forms are understood by the expression that reads the group
   * from the URL.
   */
  protected async navigateTo(group: SponsorGroup): Promise<void> {
    if (this.isMobile) {
      await this.navigation.navigateForward(`${this.sponsorsUrl}/open/${group}`);
    } else {
      // Replaces the history entry, so switching between groups in the side pane does not pile up
      // steps for the browser's Back button.
      await this.router.navigateByUrl(`${this.sponsorsUrl}/open-md/${group}`, { replaceUrl: true });
    }
  }
}

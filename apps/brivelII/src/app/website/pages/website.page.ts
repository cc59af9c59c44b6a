/*
 * Turns the current club's visit counts into chart data and opens the website tools from the home
 * page. The current club drives a resource that asks the sites server for the traffic. The
 * computed signals further down read only its loaded value, so they follow by themselves when the
 * club changes or the data is reloaded. The remaining methods respond to taps and hand over to the
 * publishing service, the modal service or the navigation.
 */
import { Component, computed, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { toExternalUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { FeatureCardComponent } from '@app/shared/components/feature-card.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { RingChartComponent } from '@app/shared/components/ring-chart.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Environment } from '@common/environment';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { PublishService } from '../data/publish.service';
import { SiteFilesService } from '../data/site-files.service';
import { pageFinder } from '../website.screens';

/** The tools show the badge "updated" until this time in July 2020. */
const UPDATED_BADGE_UNTIL = 1593594000000;

/**
 * A day without visits lies at y = 38 and the busiest day at 38 - 34 = 4, because y grows
 * downwards in a drawing.
 */
const CHART_WIDTH = 100;
const CHART_HEIGHT = 34;
const CHART_BOTTOM = 38;

/** The home page for webmasters, with the website's visits and the tools to edit it. */
@Component({
  selector: 'app-website',
  imports: [
    ionic,
    FeatureCardComponent,
    LoadingStateComponent,
    MobileHeaderSearchComponent,
    RingChartComponent,
    RouterLink,
    TranslatePipe,
  ],
  templateUrl: './website.page.html',
  styleUrl: './website.page.css',
})
export class WebsitePage {
  private readonly dates = inject(DateTimeService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly publishing = inject(PublishService);
  private readonly sitesServer = inject(SiteFilesService);

  /**
   * `requireSync` makes the signal throw if `currentClub` has no value at the moment of
   * subscription. In return, the computed signals never have to handle a missing club.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /** Whether the site settings offer a domain of the club's own. */
  protected readonly canHaveDomain = computed(() => !!this.club().sitesData?.setup);
  protected readonly updatedBadgeUntil = UPDATED_BADGE_UNTIL;
  protected readonly webinarUrl = toExternalUrl(Environment.websiteWebinar || 'none:');
  protected readonly unpublishedPages = toSignal(this.publishing.getPublishStatus());

  /**
   * Without a club the params are undefined, which keeps the resource idle, so the loader isn't
   * called.
   */
  protected readonly traffic = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: ({ params }) => this.sitesServer.getTraffic(params),
  });
  /**
   * `hasValue()` is false during the first load and after a failure, so everything derived from
   * here sees undefined instead of an error.
   */
  private readonly loadedTraffic = computed(() =>
    this.traffic.hasValue() ? this.traffic.value() : undefined,
  );
  /** The visits by type of device. Undefined while loading. */
  protected readonly usageData = computed(() =>
    this.loadedTraffic()?.types.map(({ name, count }) => ({ name: `website.traffic.${name}`, value: count })),
  );
  private readonly dailyVisits = computed(() => this.loadedTraffic()?.days);
  /**
   * The second condition tells an empty result from a missing one: while loading, the length is
   * undefined rather than 0, so this stays false.
   */
  protected readonly hasNoTraffic = computed(
    () => !this.usageData()?.length && this.dailyVisits()?.length === 0,
  );
  /** The points of the line chart with the visits of each day. Undefined while loading. */
  protected readonly lineChartData = computed(() => {
    const dailyVisits = this.dailyVisits();
    if (!dailyVisits) return undefined;

    // The minimum of 1 prevents a division by zero if no day has visits. The same goes for
    // `lastIndex` if there is only one day, which then gets x = 0.
    const highestCount = Math.max(1, ...dailyVisits.map(({ count }) => count));
    const lastIndex = Math.max(1, dailyVisits.length - 1);
    // Three days with 0, 5 and 10 visits become "0,38 50,21 100,4".
    const points = dailyVisits.map(({ count }, index) => {
      const x = (index / lastIndex) * CHART_WIDTH;
      const y = CHART_BOTTOM - (count / highestCount) * CHART_HEIGHT;
      return `${x},${y}`;
    });
    return points.join(' ');
  });
  /** The first, middle and last day, as labels for the line chart. */
  protected readonly lineChartDates = computed(() => {
    const days = this.dailyVisits() ?? [];
    // With seven days, the labels are for the indexes 0, 3 and 6. With no days, all three lookups
    // give undefined, which `flatMap` drops.
    const middleDay = days[Math.floor(days.length / 2)];
    const labelledDays = [days[0], middleDay, days.at(-1)];
    return labelledDays.flatMap((day) => (day ? [this.dates.toFormat(day.date, 'd LLL')] : []));
  });

  protected async options(tap: Event): Promise<void> {
    await this.publishing.publishOptions(tap);
  }

  /**
   * Runs the loader again for the same club. The result arrives through the `traffic` signals, so
   * nothing is returned.
   */
  protected getHitCounterData(): void {
    this.traffic.reload();
  }

  protected async openPageFinder(): Promise<void> {
    const modalStyle = { id: 'page-finder', cssClass: 'modal-fullscreen-center' };
    const page = await this.modals.open(pageFinder, { canWrite: true }, modalStyle);
    if (!page) return;
    // `URLSearchParams` encodes the page's address, so its special characters can't break the
    // query. The current time makes the address differ each time, even if the same page is chosen
    // again.
    const query = new URLSearchParams({ page: page.url, dt: String(Date.now()) });
    await this.navigation.navigateForward(`/app/website/pages/preview?${query}`);
  }
}

/*
 * Shows the events list of one calendar and connects it to the page's header, menu and layout
 * switch. The list owns the events, the filters and the loading state; the page reads them through
 * a view query and offers them as `ShownCalendar` to the components inside it. In return, the list
 * reports a toolbar with the sections the person manages, which decides whether the menu opens or
 * the choice of calendar comes at once. The router's URL tells which event is open beside the
 * list.
 */
import { Component, computed, inject, input, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import type { RefresherCustomEvent, ViewDidEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, startWith } from 'rxjs';
import { SectionEventsListComponent, type SectionToolbar } from '../components/section-events-list.component';
import { EventPickersService } from '../data/event-pickers.service';
import { calendarsFor } from '../data/section-calendars';
import { ShownCalendar } from '../data/shown-calendar';
import { calendarOptions } from '../events.screens';

/** The calendar of a section or team, for all its members. */
@Component({
  selector: 'app-section-calendar',
  imports: [ionic, SectionEventsListComponent, StandardHeaderComponent, TranslatePipe],
  templateUrl: './section-calendar.page.html',
  styleUrl: './section-calendar.page.css',
  providers: [{ provide: ShownCalendar, useExisting: SectionCalendarPage }],
})
export class SectionCalendarPage extends ShownCalendar implements ViewDidEnter {
  private readonly rights = inject(RightsService).rights;
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly pickers = inject(EventPickersService);
  private readonly resolution = inject(ResolutionService);

  /** The id comes from the page's URL. */
  readonly contactLabelId = input.required<string>();

  private readonly eventsList = viewChild(SectionEventsListComponent);
  /**
   * The query has no result until the list is rendered, so this and the next signals fall back to
   * empty values.
   */
  readonly rows = computed(() => this.eventsList()?.rows() ?? []);
  readonly loading = computed(() => !!this.eventsList()?.loading());
  readonly filtersApplied = computed(() => this.eventsList()?.filtersApplied() ?? 0);
  readonly eventPath = computed(() => this.eventsList()?.path() ?? '');
  protected readonly calendarLabelId = computed(() => Number(this.contactLabelId()));
  /**
   * `requireSync` throws unless the observable emits as soon as it is subscribed to. In return,
   * the signal has no undefined state.
   */
  private readonly isLarge = toSignal(this.resolution.isLarge, { requireSync: true });
  protected readonly isMobile = this.resolution.isMobileResolution;
  protected readonly showLayouts = computed(() => this.isLarge() && !this.isMobile);
  private readonly chosenLayout = signal<'standard' | 'grid'>('standard');
  /**
   * The chosen layout is kept while the screen is too small for it, so a grid comes back once the
   * screen is large again.
   */
  protected readonly layout = computed(() => (this.showLayouts() ? this.chosenLayout() : 'standard'));

  /** The title and rights that the list reports. */
  protected readonly toolbar = signal<SectionToolbar | undefined>(undefined);
  private readonly isAdministrator = computed(() => this.rights().clubAdmin);
  protected readonly noSelectionManager = computed(() => {
    // Before the list has reported, no section counts as managed, and only administrators can pass
    // the check below.
    const managedSections = this.toolbar()?.clubSectionsIManage ?? [];
    const canSelectTeams = managedSections.length > 0 || this.isAdministrator();
    // `noTeamAdmin` outweighs the rest: with it set, even an administrator gets no selection
    // manager.
    return this.rights().noTeamAdmin || !canSelectTeams;
  });

  /**
   * Router events aren't replayed to late subscribers. `startWith` supplies the URL at creation,
   * which `requireSync` also depends on.
   */
  private readonly currentUrl = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      map(({ urlAfterRedirects }) => urlAfterRedirects),
      startWith(this.router.url),
    ),
    { requireSync: true },
  );
  /** The id of the event that is open beside the list, or 0. */
  protected readonly openEventId = computed(() => {
    // A URL containing `/details-md/42` gives 42. The first element, the whole match, is skipped,
    // and without a match the empty array leaves `eventId` undefined, which becomes 0.
    const [, eventId] = /\/(?:open|details)-md\/(\d+)/.exec(this.currentUrl()) ?? [];
    return Number(eventId ?? 0);
  });

  ionViewDidEnter(): void {
    // Ionic can keep a page alive in its stack, so this hook also runs on a return to the page,
    // when the constructor doesn't.
    this.eventsList()?.checkDates();
  }

  async filterCal(tap: Event): Promise<void> {
    await this.eventsList()?.filter(tap);
  }

  protected setToolbar(toolbar: SectionToolbar): void {
    this.toolbar.set(toolbar);
  }

  protected setLayout(layout: unknown): void {
    // The value arrives untyped, so anything but the two known layouts is ignored.
    if (layout === 'standard' || layout === 'grid') {
      this.chosenLayout.set(layout);
    }
  }

  protected async refresh({ target: refresher }: RefresherCustomEvent): Promise<void> {
    await this.eventsList()?.refresh();
    // Ends the refresher's animation, and so has to wait for the list to finish loading.
    await refresher.complete();
  }

  protected async calendarOptions(tap: Event): Promise<void> {
    // Without the selection manager the menu is skipped, and the tap leads straight to the
    // calendars.
    if (this.noSelectionManager()) return this.changeCalendar(tap);

    const availableOptions = {
      showAdd: false,
      showVimbly: false,
      showSectionMenu: true,
      showSelectionManager: true,
      showLocations: false,
      hideRefresh: true,
    };
    const choice = await this.modals.open(calendarOptions, availableOptions, { openedBy: tap });
    if (choice === 'selectionManager') {
      await this.navigation.navigateForward('/app/manage/selectionManager');
    }
    if (choice === 'changeCalendar') {
      // Passes on the original tap, so the second menu is anchored to the same event as the first.
      await this.changeCalendar(tap);
    }
  }

  private async changeCalendar(anchor: Event): Promise<void> {
    const toolbar = this.toolbar();
    // Until the toolbar is known, the menu opens with no sections.
    const sections = toolbar ? calendarsFor(toolbar.currentUser, toolbar.contactLabels) : [];
    await this.pickers.openClubSectionMenu(sections, { current: this.calendarLabelId(), anchor });
  }
}

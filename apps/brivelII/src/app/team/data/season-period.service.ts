import { computed, inject, Service, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubSeason } from '@common/wire/payments/products';
import { firstValueFrom } from 'rxjs';
import { teamStatsOptions } from '../team.screens';

const DEFAULT_WEEKS = 6;

interface Period {
  start: number;
  end: number;
}

/** The period whose figures a screen shows: a season, or the last six weeks. Each screen provides its own instance. */
@Service({ autoProvided: false })
export class SeasonPeriodService {
  private readonly account = inject(UserAccountService);
  private readonly rights = inject(RightsService).rights;
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);
  private readonly general = inject(GeneralModalService);
  private readonly sheets = inject(SheetsService);
  private readonly products = inject(ClubProductsService);

  readonly season = signal<ClubSeason | undefined>(undefined);
  readonly seasons = signal<ClubSeason[]>([]);
  /** The start and end of the period. Undefined until the club's seasons are loaded. */
  readonly period = computed(() => {
    if (!this.areSeasonsLoaded()) return undefined;

    const season = this.season();
    return season ? this.periodOf(season) : this.periodOfLastWeeks();
  });
  private readonly areSeasonsLoaded = signal(false);

  constructor() {
    void this.loadSeasons();
  }

  private periodOf({ startTimestamp, endTimestamp }: ClubSeason): Period {
    const endOfToday = this.dates.getLocal().endOf('day').toMillis();
    const end = endTimestamp > 0 ? endTimestamp : endOfToday;
    const start = this.dates.fromMillis(startTimestamp).startOf('day').toMillis();
    return { start: Math.min(start, end), end };
  }

  private periodOfLastWeeks(): Period {
    const now = this.dates.getLocal();
    const firstMonday = now.startOf('week').minus({ weeks: DEFAULT_WEEKS });
    // Start on a Friday, so that the first weekend is complete.
    const fridayBefore = firstMonday.minus({ days: 3 });
    return { start: fridayBefore.toMillis(), end: now.endOf('day').toMillis() };
  }

  /** Opens a menu that shows the period. Returns the option that the person has chosen. */
  async openMenu(tap: Event, canDownload = false): Promise<'changeSeason' | 'download' | undefined> {
    const { start = 0, end = 0 } = this.period() ?? {};
    const inputs = {
      seasonTitle: this.season()?.title ?? '',
      startDate: start,
      endDate: end,
      seasonCount: this.seasons().length,
      canDownload,
    };
    return this.modals.open(teamStatsOptions, inputs, { openedBy: tap });
  }

  /** Lets the person choose another season. Returns false if they cancel. */
  async chooseSeason(): Promise<boolean> {
    const seasons = this.seasons();
    const currentSeason = this.season() ?? seasons.at(-1);
    if (!currentSeason) return false;

    const chosenSeason = await this.general.seasonOptions(currentSeason, seasons);
    if (!chosenSeason) return false;

    this.season.set(chosenSeason);
    return true;
  }

  /**
   * Finds the team as it was in the chosen season. If that isn't possible, looks for a team with the same name in that
   * season.
   */
  async findTeamInSeason(team: ContactLabel): Promise<ContactLabel | undefined> {
    const labelsOfSeason = await this.loadLabelsOfSeason();
    const idsOfTeam = this.labels.allSeasonMatchingContactLabelsIds(team.contactLabelId);
    const sameTeam = labelsOfSeason.find(({ contactLabelId }) => idsOfTeam.includes(contactLabelId));
    const hasSameName = ({ name, displayTeam }: ContactLabel) =>
      name === team.name && displayTeam === team.displayTeam;
    return sameTeam ?? labelsOfSeason.find(hasSameName);
  }

  private async loadLabelsOfSeason(): Promise<ContactLabel[]> {
    const season = this.season();
    const latestSeason = await this.products.getLatestClubSeason();
    const allLabels = await firstDefinedValue(this.labels.allContactLabels);
    const liveLabels = allLabels.filter(isLive);
    const isLatestSeason = !!latestSeason && latestSeason.clubSeasonId === season?.clubSeasonId;
    if (season && !isLatestSeason) {
      return liveLabels.filter(({ archiveSeasonId }) => archiveSeasonId === season.clubSeasonId);
    }

    // The teams of the latest season aren't archived yet.
    const isArchived = ({ archiveSeasonId }: ContactLabel) => archiveSeasonId > 0;
    return liveLabels.filter((label) => !isArchived(label));
  }

  /** If the chosen season is over, asks for one of the teams that the person managed in that season. */
  async chooseTeamOfPastSeason(): Promise<ContactLabel | undefined> {
    const season = this.season();
    const isSeasonOver = !!season && season.archived > 0;
    if (!isSeasonOver) return undefined;

    const teams = await this.loadManagedTeams(season);
    if (!teams.length) return undefined;

    const choices = teams.map((team) => ({ label: team.name, value: team }));
    return this.sheets.choose('teamPage.stats.chooseTeam', choices);
  }

  /** Returns the teams that the person managed in a season. For administrators, it also returns the sections. */
  private async loadManagedTeams({ clubSeasonId }: ClubSeason): Promise<ContactLabel[]> {
    const { addressLabels } = this.account.getCurrentUser();
    const { clubAdmin } = this.rights();
    const labelsOfSeason = this.labels.getSeasonContactLabelsById(clubSeasonId);
    const managedLabels = await firstDefinedValue(
      this.labels.getLabelsIManage(addressLabels, { wholeTree: clubAdmin, labels: labelsOfSeason }),
    );
    const liveLabels = managedLabels.filter(isLive);
    const teams = liveLabels.filter(({ displayTeam }) => displayTeam);
    if (!clubAdmin) return teams;

    const sections = liveLabels.filter(isVisibleSection);
    const sectionsShownAsTeams = sections.map((section) => ({ ...section, displayTeam: true }));
    return [...sectionsShownAsTeams, ...teams];
  }

  private async loadSeasons(): Promise<void> {
    // If the browser has reloaded this page, the club isn't loaded yet.
    await firstValueFrom(this.clubs.currentClubChanges);
    const [latestSeason, allSeasons] = await Promise.all([
      this.products.getLatestClubSeason(),
      this.products.getAllClubSeasons({ remembered: true, emptyOffline: true }),
    ]);
    // The person may have chosen a season while the list was loading. Don't replace it.
    this.season.update((chosenSeason) => chosenSeason ?? (latestSeason || undefined));
    this.seasons.set(allSeasons || []);
    this.areSeasonsLoaded.set(true);
  }
}

function isVisibleSection(label: ContactLabel): boolean {
  const isSection = !label.displayTeam && !!label.displayAddressBook;
  const isTopSection = label.parentContactLabelId < 1;
  return isSection && (isTopSection || !!label.displaySubSection);
}

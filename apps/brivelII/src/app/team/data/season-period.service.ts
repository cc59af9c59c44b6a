import { computed, inject, Injectable, signal } from '@angular/core';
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

/** The season whose figures a screen shows, or the last six weeks. Each screen provides its own instance. */
@Injectable()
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
  /**
   * The first and last day of the chosen season, or of the last weeks. Undefined until the club's seasons are loaded.
   */
  readonly period = computed(() => {
    if (!this.areSeasonsLoaded()) return undefined;

    const season = this.season();
    const now = this.dates.getLocal();
    const today = now.endOf('day').toMillis();
    if (!season) {
      return { start: now.startOf('week').minus({ weeks: DEFAULT_WEEKS, days: 3 }).toMillis(), end: today };
    }

    const end = season.endTimestamp > 0 ? season.endTimestamp : today;
    const start = this.dates.fromMillis(season.startTimestamp).startOf('day').toMillis();
    return { start: Math.min(start, end), end };
  });
  private readonly areSeasonsLoaded = signal(false);

  constructor() {
    void this.loadSeasons();
  }

  /** Opens a menu with the current period. Returns what the person has chosen. */
  async openMenu(at: Event, canDownload = false): Promise<'changeSeason' | 'download' | undefined> {
    const { start = 0, end = 0 } = this.period() ?? {};
    return this.modals.open(
      teamStatsOptions,
      {
        seasonTitle: this.season()?.title ?? '',
        startDate: start,
        endDate: end,
        seasonCount: this.seasons().length,
        canDownload,
      },
      { openedBy: at },
    );
  }

  /** Lets the person choose another season. Returns false if they cancel. */
  async chooseSeason(): Promise<boolean> {
    const seasons = this.seasons();
    const current = this.season() ?? seasons.at(-1);
    const chosen = current && (await this.general.seasonOptions(current, seasons));
    if (!chosen) return false;

    this.season.set(chosen);
    return true;
  }

  /** Finds the record that a team has in the chosen season, or else a team with the same name. */
  async findTeamInSeason(team: ContactLabel): Promise<ContactLabel | undefined> {
    const season = this.season();
    const latest = await this.products.getLatestClubSeason();
    const isLatest = !season || (latest && latest.clubSeasonId === season.clubSeasonId);
    const isThen = ({ archiveSeasonId }: ContactLabel) =>
      isLatest ? !(archiveSeasonId > 0) : archiveSeasonId === season.clubSeasonId;
    const then = (await firstDefinedValue(this.labels.allContactLabels)).filter(
      (label) => isLive(label) && isThen(label),
    );
    const ids = this.labels.allSeasonMatchingContactLabelsIds(team.contactLabelId);
    return (
      then.find(({ contactLabelId }) => ids.includes(contactLabelId)) ??
      then.find(({ name, displayTeam }) => displayTeam === team.displayTeam && name === team.name)
    );
  }

  /** If the chosen season is over, asks for one of the teams that the person managed in it. */
  async chooseTeam(): Promise<ContactLabel | undefined> {
    const season = this.season();
    if (!season || !(season.archived > 0)) return undefined;

    const { addressLabels } = this.account.getCurrentUser();
    const { clubAdmin } = this.rights();
    const labels = this.labels.getSeasonContactLabelsById(season.clubSeasonId);
    const managed = await firstDefinedValue(
      this.labels.getTeamsIManage(addressLabels, true, undefined, clubAdmin, labels),
    );
    const live = managed.filter(isLive);
    const sections = live.filter(
      ({ displayTeam, displayAddressBook, displaySubSection, parentContactLabelId }) =>
        !displayTeam && displayAddressBook && (parentContactLabelId < 1 || displaySubSection),
    );
    const teams = [
      ...(clubAdmin ? sections.map((section) => ({ ...section, displayTeam: true })) : []),
      ...live.filter(({ displayTeam }) => displayTeam),
    ];
    if (!teams.length) return undefined;
    return this.sheets.choose(
      'teamPage.stats.chooseTeam',
      teams.map((team) => ({ label: team.name, value: team })),
    );
  }

  private async loadSeasons(): Promise<void> {
    // After a reload, the page opens before the club is known, so wait for it.
    await firstValueFrom(this.clubs.currentClubChanges);
    const [latest, all] = await Promise.all([
      this.products.getLatestClubSeason(),
      this.products.getAllClubSeasons({ remembered: true, emptyOffline: true }),
    ]);
    // Keep a season that was already chosen.
    this.season.update((chosen) => chosen ?? (latest || undefined));
    this.seasons.set(all || []);
    this.areSeasonsLoaded.set(true);
  }
}

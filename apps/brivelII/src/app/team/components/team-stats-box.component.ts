import {
  booleanAttribute,
  Component,
  computed,
  effect,
  inject,
  input,
  output,
  untracked,
} from '@angular/core';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { SeasonPeriodService } from '../data/season-period.service';
import { type ChosenStats, type CompType, isCricket, type StatType } from '../data/season-stats';
import { TeamStatsService } from '../data/team-stats.service';
import { ResultsRingComponent } from './results-ring.component';

/**
 * The results of a team in a season. After a tap, the figures of each member appear below. With `fullStats`, they are
 * always visible.
 */
@Component({
  selector: 'app-team-stats-box',
  imports: [ionic, NotLoadedComponent, ResultsRingComponent, TranslatePipe, UserImageComponent],
  templateUrl: './team-stats-box.component.html',
  styleUrl: './team-stats-box.component.css',
  providers: [SeasonPeriodService, TeamStatsService],
})
export class TeamStatsBoxComponent {
  readonly season = inject(SeasonPeriodService);
  protected readonly stats = inject(TeamStatsService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly language = inject(LanguageService);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);

  readonly contactLabel = input.required<ContactLabel>();
  readonly inTeam = input(false, { transform: booleanAttribute });
  readonly isManager = input(false, { transform: booleanAttribute });
  readonly fullStats = input(false, { transform: booleanAttribute });
  /** Emits when the person taps the button for the page with all figures. */
  readonly openStats = output<ChosenStats>();
  /**
   * The season and the team that are shown first. Without this input, the current season of `contactLabel` is shown.
   */
  readonly chosenStats = input<ChosenStats>();

  protected readonly isCricket = computed(() => isCricket(this.stats.sportCodeId()));
  protected readonly columns = this.stats.columns;
  protected readonly compTypes: CompType[] = ['all', 'comps', 'friendlies'];
  protected readonly statTypes: StatType[] = ['batting', 'bowling', 'fielding'];

  constructor() {
    const teamId = computed(() => this.contactLabel().contactLabelId);
    effect(() => {
      // Only react to another team. If other fields of `contactLabel` change, the team that the person has chosen
      // stays.
      teamId();
      this.stats.team.set(untracked(this.contactLabel));
    });
    effect(() => {
      const { season, team } = this.chosenStats() ?? {};
      if (!season) return;

      this.season.season.set(season);
      if (team) {
        this.stats.team.set(team);
      }
    });
    effect(() => {
      if (this.fullStats()) {
        this.stats.playerDetail.set(true);
      }
    });
    effect(() => {
      // Only members and managers of the team can open the page with all figures.
      this.stats.canSeeMembers.set(this.fullStats() || this.inTeam() || this.isManager());
    });
  }

  reload(): void {
    this.stats.reload();
  }

  protected setCompType(type: unknown): void {
    this.stats.compType.set(type as CompType);
  }

  protected setStatType(type: unknown): void {
    this.stats.statType.set(type as StatType);
  }

  /** The name of the team in the chosen season, if it differs from the name of `contactLabel`. */
  protected readonly otherTeam = computed(() => {
    const ownTeam = this.contactLabel();
    const shownTeam = this.stats.team();
    if (!shownTeam || shownTeam.contactLabelId === ownTeam.contactLabelId) return '';

    return shownTeam.name === ownTeam.name ? '' : shownTeam.name;
  });

  protected togglePlayerDetail(): void {
    this.stats.playerDetail.update((isOpen) => !isOpen);
  }

  async statsOptions(tap: Event): Promise<void> {
    const canDownload = this.fullStats() && !this.resolution.isMobileResolution;
    const choice = await this.season.openMenu(tap, canDownload);
    if (choice === 'download') {
      await this.download();
    }
    if (choice === 'changeSeason') {
      const isChanged = await this.season.chooseSeason();
      if (isChanged) {
        await this.showTeamOfSeason();
      }
    }
  }

  /** Shows the same team in the chosen season. If it didn't exist then, lets the person choose another one. */
  private async showTeamOfSeason(): Promise<void> {
    const sameTeam = await this.season.findTeamInSeason(this.contactLabel());
    if (sameTeam) {
      this.stats.team.set(sameTeam);
      return;
    }

    void this.toasts.presentToast('teamPage.stats.noTeam');
    const chosenTeam = await this.season.chooseTeamOfPastSeason();
    if (chosenTeam) {
      this.stats.team.set(chosenTeam);
    }
  }

  private async download(): Promise<void> {
    const members = this.stats.teamMembers();
    if (!members) return;

    const headingKeys = ['firstName', 'lastName', ...this.columns()];
    const headings = headingKeys.map((key) => this.language.text(`teamPage.stats.${key}`));
    const rows = members.map(({ contact, cells }) => [contact.firstName, contact.lastName, ...cells]);
    await this.downloads.makeCVS(headings, rows, this.downloadName());
  }

  /**
   * The name of the downloaded file. It contains the team, the season if it is over, and in cricket the kind of
   * figures.
   */
  private downloadName(): string {
    const nameParts = ['seasonStats', this.otherTeam() || this.contactLabel().name];
    const { archived = -1, title = '' } = this.season.season() ?? {};
    if (archived > 0) {
      nameParts.push(title.replaceAll('/', '-'));
    }
    if (this.isCricket()) {
      nameParts.push(this.stats.statType());
    }
    return nameParts.join('-');
  }
}

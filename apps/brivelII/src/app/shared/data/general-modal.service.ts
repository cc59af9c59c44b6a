import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import type { ClubRecord } from '@common/wire/session';
import { type ModalLoader, ModalService, sidePanel } from '../modal.service';
import { explainClubDocuments, siteTutorial } from '../shared.screens';
import type { SiteTutorialView } from './site-tutorial';
import { UserActionService } from './user-action.service';

/** The inputs of a screen that shares something with members. */
export interface SharingInputs<Item> {
  sendType: 'broadcast' | 'notification';
  showChoice: boolean;
  sharingItem: Item;
  isModal: boolean;
}

interface Season {
  clubSeasonId: number;
  title: string;
  /** The time when the season was archived, or a number below 1 if it wasn't. */
  archived: number;
}

/** Opens modals and action sheets that several areas need. */
@Service()
export class GeneralModalService {
  private readonly userActions = inject(UserActionService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly resolution = inject(ResolutionService);
  private readonly sheets = inject(SheetsService);

  /**
   * Opens a tutorial for the website editor. With an `action`, it records that the person has seen it. On developers'
   * machines, the tutorial needs `force`.
   */
  async openSiteSettingsTutorial(view: SiteTutorialView, action?: string, force = false): Promise<void> {
    const isDeveloper = /dedOrUD|localhost/.test(location.href);
    if (isDeveloper && !force) return;

    const style = { id: 'siteTutorial', cssClass: 'tutorials-modal' };
    void this.modals.open(siteTutorial, { showTutorialFor: view }, style);
    if (action) {
      this.userActions.record(action);
    }
  }

  /** Opens an area's screen to share something with members. */
  async shareThis<Item>(
    sharingItem: NoInfer<Item>,
    screen: ModalLoader<SharingInputs<Item>, unknown>,
  ): Promise<void> {
    const isPhone = this.resolution.isMobileResolution;
    const style = isPhone ? sidePanel : { cssClass: 'push-noti-modal-desktop' };
    const inputs = { sendType: 'broadcast', showChoice: false, sharingItem, isModal: true } as const;
    await this.modals.open(screen, inputs, style);
  }

  /** Explains the club's documents. People can close the modal only with its own buttons. */
  async explainClubDocs(currentClub: ClubRecord): Promise<void> {
    await this.modals.open(
      explainClubDocuments,
      { currentClub },
      { cssClass: 'fullHeight480', backdropDismiss: false },
    );
  }

  /** Lets people choose a season. The current one is at the end. Returns undefined if they cancel. */
  seasonOptions<S extends Season>(
    current: S,
    seasons: readonly S[],
    _?: boolean,
    header = 'teamPayments.membershipsPage.seasonOptions',
  ): Promise<S | undefined> {
    const otherSeasons = seasons.filter(({ clubSeasonId }) => clubSeasonId !== current.clubSeasonId);
    const choices = [...otherSeasons, current].map((season) => ({
      label: this.seasonLabel(season, season === current),
      value: season,
    }));
    return this.sheets.choose(header, choices);
  }

  private seasonLabel({ title, archived }: Season, isCurrent: boolean): string {
    const key = isCurrent ? 'currentSeason' : 'gotoSeason';
    const label = this.language.text(`teamPayments.membershipsPage.${key}`, { season: title });
    const isArchived = archived > 1;
    return isArchived ? `${label} (${this.language.text('shared.archived')})` : label;
  }
}

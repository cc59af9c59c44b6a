import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import type { ClubRecord } from '@common/wire/session';
import { type ModalLoader, ModalService, sidePanel } from '../modal.service';
import { explainClubDocuments, siteTutorial } from '../shared.screens';
import type { SiteTutorialView } from './site-tutorial';
import { UserActionService } from './user-action.service';

/** What a screen that shares something with members takes. */
export interface Sharing<Item> {
  sendType: 'broadcast' | 'notification';
  showChoice: boolean;
  sharingItem: Item;
  isModal: boolean;
}

interface Season {
  clubSeasonId: number;
  title: string;
  /** Since when; below 1 while it isn't. */
  archived: number;
}

/** Modals and sheets that several areas open. */
@Injectable({ providedIn: 'root' })
export class GeneralModalService {
  private readonly userActions = inject(UserActionService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly resolution = inject(ResolutionService);
  private readonly sheets = inject(SheetsService);

  /** With an action it is remembered as seen. Developers see it only when it is forced. */
  async openSiteSettingsTutorial(view: SiteTutorialView, action?: string, force = false): Promise<void> {
    if (!force && /dedOrUD|localhost/.test(location.href)) return;
    const look = { id: 'siteTutorial', cssClass: 'tutorials-modal' };
    void this.modals.open(siteTutorial, { showTutorialFor: view }, look);
    if (action) {
      this.userActions.record(action);
    }
  }

  /** Opens the screen with which an area shares its things with members. */
  async shareThis<Item>(
    sharingItem: NoInfer<Item>,
    screen: ModalLoader<Sharing<Item>, unknown>,
  ): Promise<void> {
    const look = this.resolution.isMobileResolution ? sidePanel : { cssClass: 'push-noti-modal-desktop' };
    await this.modals.open(
      screen,
      { sendType: 'broadcast', showChoice: false, sharingItem, isModal: true },
      look,
    );
  }

  /** Only the screen's own buttons close it. */
  async explainClubDocs(currentClub: ClubRecord): Promise<void> {
    await this.modals.open(
      explainClubDocuments,
      { currentClub },
      { cssClass: 'fullHeight480', backdropDismiss: false },
    );
  }

  /** The current season stands last. Nothing when the person turned back. */
  seasonOptions<S extends Season>(
    current: S,
    seasons: readonly S[],
    _?: boolean,
    header = 'teamPayments.membershipsPage.seasonOptions',
  ): Promise<S | undefined> {
    const others = seasons.filter(({ clubSeasonId }) => clubSeasonId !== current.clubSeasonId);
    const caption = (season: S) => {
      const key = season === current ? 'currentSeason' : 'gotoSeason';
      const text = this.language.text(`teamPayments.membershipsPage.${key}`, { season: season.title });
      return season.archived > 1 ? `${text} (${this.language.text('shared.archived')})` : text;
    };
    const list = [...others, current].map((season) => ({ label: caption(season), value: season }));
    return this.sheets.choose(header, list);
  }
}

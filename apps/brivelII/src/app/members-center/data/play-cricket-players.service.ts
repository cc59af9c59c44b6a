import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';
import type { PlayCricketPlayer } from './member-matching';

/** Loads the players of a club from its Play-Cricket website. */
@Service()
export class PlayCricketPlayersService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);

  /**
   * Asks for the id of the club's website on Play-Cricket, and loads its players. If the id is wrong or there are no
   * players, it shows a message and returns undefined.
   */
  async askAndLoadPlayers(): Promise<PlayCricketPlayer[] | undefined> {
    const siteId = await this.alerts.prompt(
      'membersCenter.playCricket.enter',
      'membersCenter.playCricket.where',
      {
        placeholder: 'membersCenter.playCricket.siteId',
        attributes: { inputmode: 'numeric' },
      },
    );
    if (!siteId) return undefined;

    const isValidId = /^\d+$/.test(siteId);
    const players = isValidId ? await this.loadPlayers(siteId) : [];
    if (players.length) return players;

    await this.toasts.presentToast('membersCenter.playCricket.failed');
    return undefined;
  }

  /** Loads the players of a club. The list is empty if the request fails. */
  private async loadPlayers(siteId: string): Promise<PlayCricketPlayer[]> {
    const url = `${Environment.webHost}/brivel/data/play-cricket/players.jsp?siteId=${siteId}`;
    const { userHash } = this.account.getCurrentUser();
    try {
      const response = await this.loader.withLoader(() =>
        firstValueFrom(this.http.absoluteGetText(url, userHash)),
      );
      const { players } = JSON.parse(response) as { players?: PlayCricketPlayer[] };
      return Array.isArray(players) ? players : [];
    } catch (error) {
      const isTimeout = error instanceof TimeOutError;
      if (!isTimeout) {
        console.warn('No players', error);
      }
      return [];
    }
  }
}

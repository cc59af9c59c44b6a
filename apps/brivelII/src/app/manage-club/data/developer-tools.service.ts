/*
 * Runs two tasks by hand: editing the lottery settings of the current club in an alert, and
 * converting a chosen JSON file. Both ask for input first, end quietly if there is none, and then
 * pass the converted result to another service. The alert checks the website before its update
 * button can close it, while the other fields are converted only after it has closed.
 */
import { inject, Service } from '@angular/core';
import { ClubRewardsService } from '@app/fundraising/data/club-rewards.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { FilesService } from '@app/platform/data/files.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toWebUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import type { LotteryPartnerData } from '@common/wire/fundraising';
import { cleanExercises } from './clean-records';

/**
 * The values as the alert returns them. All of them are text, even the number and the yes-or-no
 * value, so setLotteryData converts them before they are sent.
 */
interface LotteryFields {
  microSiteUrl: string;
  tickets: string;
  live: string;
}

/** Tasks that developers sometimes do for a club. */
@Service()
export class DeveloperToolsService {
  private readonly alerts = inject(AlertsService);
  private readonly camera = inject(CameraService);
  private readonly clubs = inject(ClubService);
  private readonly files = inject(FilesService);
  private readonly language = inject(LanguageService);
  private readonly clubRewards = inject(ClubRewardsService);
  private readonly toasts = inject(ToastService);

  /** Edits the details of the club's lottery: its website, the number of tickets, and whether it is active. */
  async setLotteryData(): Promise<void> {
    const { club, partnerData } = this.clubs.getCurrentClub();
    // A club without lottery data passes undefined here. The defaults then fill the form with an
    // empty website, 0 tickets and "false".
    const values = await this.askForLotteryData(partnerData?.brivelLottery);
    if (!values) return;

    // Only the exact text "true" makes the lottery live; "True" or "yes" counts as false. An empty
    // number of tickets becomes 0.
    await this.clubRewards.changeLotterySettings(club, {
      live: values.live === 'true',
      tickets: Number(values.tickets),
      microSiteUrl: toWebUrl(values.microSiteUrl) ?? '',
    });
  }

  /** Returns undefined if the developer cancels. */
  private async askForLotteryData({
    microSiteUrl = '',
    tickets = 0,
    live = false,
  }: LotteryPartnerData = {}): Promise<LotteryFields | undefined> {
    // Placeholders are translated here, whereas the header and the message are handed over as
    // keys.
    const placeholder = (name: string) => this.language.text(`clubTools.developer.${name}`);
    const alert = await this.alerts.create({
      header: 'clubTools.developer.lottery',
      message: 'clubTools.developer.lotteryText',
      inputs: [
        { name: 'microSiteUrl', type: 'text', placeholder: placeholder('site'), value: microSiteUrl },
        { name: 'tickets', type: 'number', placeholder: placeholder('tickets'), value: tickets },
        { name: 'live', type: 'text', placeholder: placeholder('live'), value: String(live) },
      ],
      buttons: [
        { text: 'Cancel', role: 'outline' },
        {
          text: 'clubTools.developer.update',
          role: 'go',
          handler: (values: LotteryFields) => this.checkWebsite(values.microSiteUrl),
        },
      ],
    });
    await alert.present();
    // The role tells which button closed the alert. Only "go" yields values, so every other way of
    // closing it counts as cancelling.
    const { role, data } = await alert.onDidDismiss<{ values: LotteryFields }>();
    return role === 'go' ? data?.values : undefined;
  }

  /** Shows a toast and returns false if the address isn't valid. The alert then stays open. */
  private checkWebsite(address: string): boolean {
    // An empty address is accepted, so that the website can be removed again.
    const isValid = !address.trim() || !!toWebUrl(address);
    if (!isValid) {
      // The toast isn't awaited, because the handler needs its boolean at once.
      void this.toasts.presentToast('clubAdverts.badLink');
    }
    return isValid;
  }

  /** Removes the markup from a file with exercises, and downloads the result. */
  async cleanJSONHTML(): Promise<void> {
    // Only the first chosen file is used. An empty list ends the task without a message.
    const [file] = await this.camera.chooseFiles({ accept: '.json,application/json' });
    if (!file) return;

    const cleanedJson = cleanExercises(await file.text());
    // Compares with undefined instead of testing for a falsy value, so an empty text would still
    // be saved.
    if (cleanedJson === undefined) {
      await this.toasts.presentToast('clubTools.developer.noList');
      return;
    }
    await this.files.save('cleaned.json', cleanedJson, 'application/json');
  }
}

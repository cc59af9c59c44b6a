import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { LanguageService } from '@app/platform/data/language.service';
import { FeedbackService } from '@app/shared/data/feedback.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';
import type { ForecastAnswers, ForecastTotals } from './forecast';
import { createForecastPdf } from './forecast-paper';
import { formatWholePounds } from './pounds';

export interface ForecastRecipient {
  clubName: string;
  fullName: string;
  email: string;
}

/** Emails a club its fundraising forecast. */
@Injectable({ providedIn: 'root' })
export class ForecastService {
  private readonly feedback = inject(FeedbackService);
  private readonly humanVerification = inject(HumanVerificationService);
  private readonly http = inject(HttpService);
  private readonly language = inject(LanguageService);

  /** Throws an error if the email couldn't be sent. */
  async emailForecast(
    reader: ForecastRecipient,
    answers: ForecastAnswers,
    totals: ForecastTotals,
  ): Promise<void> {
    const file = await this.createForecastFile(reader, totals);
    await this.sendEmail(file, file.name, reader, totals);
    const copy = [reader, answers, totals].map((record) => JSON.stringify(record, undefined, 2)).join(' ');
    this.feedback.sendFeedback(`Fundraising ${reader.clubName}`, copy);
  }

  private async createForecastFile({ clubName }: ForecastRecipient, totals: ForecastTotals): Promise<File> {
    const text = (key: string) => this.language.text(`forecast.paper.${key}`);
    const channel = (name: string, amount: number) => ({
      name: text(`${name}.name`),
      how: text(`${name}.how`),
      amount: formatWholePounds(Math.max(0, amount)),
    });
    const page = await createForecastPdf({
      title: text('title'),
      club: clubName,
      total: formatWholePounds(totals.fundraisingTotal),
      channels: [
        channel('giveShop', totals.giveShopProfit),
        channel('pizza', totals.profitInPizza),
        channel('lottery', totals.lotteryProfit),
        channel('webRewards', totals.webRewardsProfit),
      ],
      note: text('note'),
    });
    // A random name, so that nobody can guess the address of another club's forecast.
    return this.downloadLocal(page, `forecast-${crypto.randomUUID()}.pdf`, 'application/pdf');
  }

  downloadLocal(data: Uint8Array, name: string, type: string): File {
    return new File([data.slice().buffer], name, { type });
  }

  private async sendEmail(
    uploadFile: File,
    fileName: string,
    { fullName, clubName, email }: ForecastRecipient,
    totals: ForecastTotals,
  ): Promise<void> {
    const [firstName] = fullName.trim().split(' ');
    const linkUrl = `${Environment.fundraising.initiative}/forecast/${fileName}`;
    const total = formatWholePounds(totals.fundraisingTotal);
    await this.sendFile(uploadFile, {
      email,
      fileName,
      dataMap: JSON.stringify({ firstName, clubName, total, linkUrl }),
      website: new URL(Environment.webAppBaseAddress).host,
      recaptchaToken: await this.humanVerification.execute('SendOneTimeLogin'),
      recaptchaList: 'default',
    });
  }

  private async sendFile(uploadFile: File, fields: Record<string, string>): Promise<void> {
    const parts = new FormData();
    parts.append('uploadFile', uploadFile);
    for (const [name, value] of Object.entries(fields)) {
      if (value) {
        parts.append(name, value);
      }
    }
    const answer = await firstValueFrom(this.http.postFileText('/CP/Forecast.do?dec=none', parts));
    if (answer.trim() === 'error') throw new Error('The forecast was refused');
  }
}

/*
 * Turns a calculated forecast into a PDF and has the server email it to the club. The file is
 * created in the browser, then uploaded in a form together with the recipient and the values for
 * the email. A copy of the answers and totals goes to the feedback service, but only after the
 * upload was accepted, because an error in any earlier step ends `emailForecast`.
 */
import { inject, Service } from '@angular/core';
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
@Service()
export class ForecastService {
  private readonly feedback = inject(FeedbackService);
  private readonly humanVerification = inject(HumanVerificationService);
  private readonly http = inject(HttpService);
  private readonly language = inject(LanguageService);

  /** Throws an error if the email couldn't be sent. */
  async emailForecast(
    recipient: ForecastRecipient,
    answers: ForecastAnswers,
    totals: ForecastTotals,
  ): Promise<void> {
    const file = await this.createForecastFile(recipient, totals);
    await this.sendEmail(file, file.name, recipient, totals);
    const records = [recipient, answers, totals].map((record) => JSON.stringify(record, undefined, 2));
    this.feedback.sendFeedback(`Fundraising ${recipient.clubName}`, records.join(' '));
  }

  private async createForecastFile({ clubName }: ForecastRecipient, totals: ForecastTotals): Promise<File> {
    const translate = (key: string) => this.language.text(`forecast.paper.${key}`);
    // The pizza profit is negative if it doesn't cover the oven, and is printed as £0 then. The
    // total also counts it as 0, so the printed amounts add up to it, apart from rounding.
    const createChannel = (name: string, amount: number) => ({
      name: translate(`${name}.name`),
      how: translate(`${name}.how`),
      amount: formatWholePounds(Math.max(0, amount)),
    });
    const pdf = await createForecastPdf({
      title: translate('title'),
      club: clubName,
      total: formatWholePounds(totals.fundraisingTotal),
      channels: [
        createChannel('giveShop', totals.giveShopProfit),
        createChannel('pizza', totals.profitInPizza),
        createChannel('lottery', totals.lotteryProfit),
        createChannel('webRewards', totals.webRewardsProfit),
      ],
      note: translate('note'),
    });
    // A random name, so that nobody can guess the address of another club's forecast.
    const fileName = `forecast-${crypto.randomUUID()}.pdf`;
    return this.downloadLocal(pdf, fileName, 'application/pdf');
  }

  /** Converts data to a file. */
  downloadLocal(data: Uint8Array, fileName: string, type: string): File {
    // `slice` copies just the bytes of this array. Without it, `buffer` could be a larger block of
    // memory that the array only covers in part, and the file would contain the rest, too.
    return new File([data.slice().buffer], fileName, { type });
  }

  private async sendEmail(
    uploadFile: File,
    fileName: string,
    { fullName, clubName, email }: ForecastRecipient,
    totals: ForecastTotals,
  ): Promise<void> {
    // Without `trim`, a leading space would make the first name empty: " Sam Hill" gives "Sam"
    // only because of it.
    const [firstName] = fullName.trim().split(' ');
    // The link ends with the name under which the file is uploaded, so both must come from the
    // same `fileName`.
    const linkUrl = `${Environment.fundraising.initiative}/forecast/${fileName}`;
    const total = formatWholePounds(totals.fundraisingTotal);
    const recaptchaToken = await this.humanVerification.execute('SendOneTimeLogin');
    await this.sendFile(uploadFile, {
      email,
      fileName,
      dataMap: JSON.stringify({ firstName, clubName, total, linkUrl }),
      website: new URL(Environment.webAppBaseAddress).host,
      recaptchaToken,
      recaptchaList: 'default',
    });
  }

  private async sendFile(uploadFile: File, fields: Record<string, string>): Promise<void> {
    const form = new FormData();
    form.append('uploadFile', uploadFile);
    // Empty values are left out of the form instead of being sent as empty fields.
    for (const [name, value] of Object.entries(fields)) {
      if (value) {
        form.append(name, value);
      }
    }
    const response = await firstValueFrom(this.http.postFileText('/CP/Forecast.do?dec=none', form));
    // A refusal arrives as a normal response with the text "error", so it has to be turned into an
    // exception here. Otherwise `emailForecast` would seem to have succeeded.
    const isRefused = response.trim() === 'error';
    if (isRefused) throw new Error('The forecast was refused');
  }
}

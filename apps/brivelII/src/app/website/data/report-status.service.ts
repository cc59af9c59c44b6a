import { inject, Service } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import type { EventFixture, PublishOptions } from '@common/wire/events';

/** The options of an event if none were saved yet. */
const DEFAULT_OPTIONS: PublishOptions = {
  noteOnAvailable: false,
  confirmSelection: false,
  availabilityVisible: true,
  teamsheetVisible: false,
  allowGuests: true,
};

/** Makes the report of an event live, or turns it into a draft again. */
@Service()
export class ReportStatusService {
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly language = inject(LanguageService);

  /**
   * Asks whether to publish a report. `reportType` is for example "Match report", and `reportTime` its date.
   * `isFirstPublication` is true if this publishes the website for the first time. Returns undefined if the person
   * cancels.
   */
  confirmPublishing(
    reportType: string,
    reportTime: number,
    isFirstPublication = false,
  ): Promise<boolean | undefined> {
    const questionKey = isFirstPublication ? 'liveFirst' : 'live';
    const question = this.language.text(`website.editor.${questionKey}`, { name: reportType });
    const isForLaterDay =
      this.dates.fromMillis(reportTime).startOf('day').toMillis() > this.dates.startOfToday();
    const day = this.dates.toLocaleString(reportTime, 'DATE_FULL');
    const message = isForLaterDay
      ? `${question} ${this.language.text('website.editor.liveEarly', { day })}`
      : question;
    return this.ask(reportType, message, 'website.editor.keepDraft', 'website.editor.makeLive');
  }

  /** Asks whether to turn a published report into a draft again. Returns true if the person agrees. */
  async confirmRevertToDraft(reportType: string): Promise<boolean> {
    const header = this.language.text('website.editor.liveHeader', { name: reportType });
    const message = this.language.text('website.editor.revert', { name: reportType });
    const keepsLive = await this.ask(header, message, 'website.editor.toDraft', 'website.editor.keepLive');
    return keepsLive === false;
  }

  /**
   * Saves the address of a report in its event, or removes the address if none is given. Returns false if the server
   * refuses.
   */
  async saveReportUrl(event: EventFixture, reportUrl?: string): Promise<boolean> {
    const defaultOptions = event.publishOptions ? undefined : DEFAULT_OPTIONS;
    const publishOptions = { ...defaultOptions, reportUrl };
    const savedEvent = await this.events.changeOptions(event, { publishOptions });
    return !!savedEvent;
  }

  /** Asks a question with two buttons. Returns undefined if the person cancels. */
  private async ask(
    header: string,
    message: string,
    noButton: string,
    yesButton: string,
  ): Promise<boolean | undefined> {
    const buttons = { cancel: '', no: noButton, yes: yesButton };
    const answer = await this.alerts.ask(header, message, buttons);
    return answer ? answer === 'yes' : undefined;
  }
}

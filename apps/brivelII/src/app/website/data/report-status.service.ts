import { inject, Injectable } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import type { EventFixture, PublishOptions } from '@common/wire/events';

/** The default options for an event without any. */
const plain: PublishOptions = {
  noteOnAvailable: false,
  confirmSelection: false,
  availabilityVisible: true,
  teamsheetVisible: false,
  allowGuests: true,
};

/** Makes the report of an event live, or turns it into a draft again. */
@Injectable({ providedIn: 'root' })
export class ReportStatusService {
  private readonly alerts = inject(AlertsService);
  private readonly events = inject(EventFixtureService);
  private readonly language = inject(LanguageService);

  /**
   * Asks whether to publish a report. `name` is its type, such as "Match report". `beginsSite` is true if this
   * publishes the website for the first time. Returns undefined if the person cancels.
   */
  asksToGoLive(name: string, beginsSite = false): Promise<boolean | undefined> {
    const question = beginsSite ? 'liveFirst' : 'live';
    return this.ask(name, question, 'website.editor.keepDraft', 'website.editor.makeLive');
  }

  async asksToRevert(name: string): Promise<boolean> {
    const header = this.language.text('website.editor.liveHeader', { name });
    const keeps = await this.ask(header, 'revert', 'website.editor.toDraft', 'website.editor.keepLive', name);
    return keeps === false;
  }

  /** Saves the address of the report in its event, or removes it. Returns false if the server refused. */
  async setReport(event: EventFixture, reportUrl?: string): Promise<boolean> {
    const publishOptions = { ...(event.publishOptions ? undefined : plain), reportUrl };
    return !!(await this.events.changeOptions(event, { publishOptions }));
  }

  private async ask(
    header: string,
    question: 'live' | 'liveFirst' | 'revert',
    no: string,
    yes: string,
    name = header,
  ): Promise<boolean | undefined> {
    const message = this.language.text(`website.editor.${question}`, { name });
    const answer = await this.alerts.ask(header, message, { cancel: '', no, yes });
    return answer && answer === 'yes';
  }
}

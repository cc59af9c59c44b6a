import { inject, Injector, Service, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { injectLater } from '@app/platform/data/inject-later';
import { LoaderService } from '@app/platform/data/loader.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { ModalService } from '@app/shared/modal.service';
import { eventReportPath } from '@common/site-pages';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { SitePage } from '@common/wire/website';
import { assignHelper } from '../events.screens';

/** Finds the reports of events, and opens the editor for them. */
@Service()
export class EventReportService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly injector = inject(Injector);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly loadSitePages = injectLater(async () => {
    const { RoPublishService } = await import('@app/website/data/ro-publish.service');
    return RoPublishService;
  });

  private readonly editorVisitCount = signal(0);
  /** How often the editor was open. Pages load the report again when this changes. */
  readonly editorVisits = this.editorVisitCount.asReadonly();

  /**
   * Opens the editor for an event's report. If there is no report yet, the person can ask somebody else to write it.
   */
  async writeReport(event: EventFixture, teams: readonly ContactLabel[]): Promise<void> {
    const path = eventReportPath(event.eventFixtureId);
    const isPublished = !!event.publishOptions?.reportUrl;
    if (!isPublished) {
      const report = await this.loadReport(path);
      if (report === 'error') return;
      const choice = report ? 'write' : await this.askWhoWrites(event);
      if (choice === 'assign') {
        await this.modals.open(assignHelper, { event }, { backdropDismiss: false });
      }
      if (choice !== 'write') return;
    }
    await this.openEditor(path, event, teams);
  }

  /**
   * Follows a link from a message that asks the person to write a report. Links to other pages of the website work only
   * for its editors.
   */
  async openLink(path: string): Promise<void> {
    const { SiteWriter } = await import('@app/website/data/site-writer');
    const isReport = /^events\/reports\/\d+$/.test(path);
    const mayOpen = isReport || this.injector.get(SiteWriter).canEditSite(this.clubs.getCurrentClub());
    if (!mayOpen) return;

    const page = await this.loadReport(path);
    if (page !== 'error') {
      await this.openEditor(path);
    }
  }

  /**
   * Opens the editor, after creating the report if there is none. The server refuses people who neither manage the
   * event nor were asked to write its report.
   */
  private async openEditor(
    path: string,
    event?: EventFixture,
    teams?: readonly ContactLabel[],
  ): Promise<void> {
    const { WebPagesService } = await import('@app/website/data/web-pages.service');
    const pages = this.injector.get(WebPagesService);
    const webPage = await this.loader.withLoader(() => pages.findOrCreate(path, event, teams));
    if (!webPage) return;

    const { pageEditor } = await import('@app/website/website.screens');
    await this.modals.open(pageEditor, { webPage }, { id: 'diy-page', cssClass: 'diy-page' });
    this.editorVisitCount.update((count) => count + 1);
  }

  /**
   * Loads the report. Returns undefined if there is none. If the server can't be reached, tells the person and returns
   * "error".
   */
  private async loadReport(path: string): Promise<SitePage | 'error' | undefined> {
    // Without a network, the request would wait, and open the editor much later.
    const { offline } = await this.offlineCheck.checkNow({ showsNotice: false });
    const loadPage = async () => {
      const sitePages = await this.loadSitePages();
      return sitePages.loadPage(path, this.clubs.getCurrentClub());
    };
    const report = offline ? 'error' : await this.loader.withLoader(loadPage);
    if (report === 'error') {
      void this.alerts.showMessage('event.write.offline', 'event.write.offlineText');
    }
    return report;
  }

  private askWhoWrites({ eventType }: EventFixture): Promise<'assign' | 'write' | undefined> {
    const texts = eventType === 'Fixture' ? 'event.write.match' : 'event.write.other';
    const choices = { assign: 'event.write.assign', write: 'event.write.self' };
    return this.alerts.ask(`${texts}.header`, `${texts}.question`, choices);
  }
}

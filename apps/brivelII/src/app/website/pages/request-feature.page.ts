/*
 * Collects a request to feature an event or a page and sends it through PromoteService. The event
 * input takes precedence: if it is set, the texts and the content fields come from the event,
 * otherwise from the page. The suggested texts can be edited, and createFeature combines them with
 * contentFields when the person sends the form. A successful request sets success, which becomes
 * the modal's result on dismissal.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { calcBackgroundImage } from '@common/events';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { SitePage, WebsiteFeature } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { PromoteService } from '../data/promote.service';

/** The server's value for ids and times that aren't set. */
const NOT_SET = -1;

/** The form to ask the webmaster to feature an event or page on the home page of the website. */
@Component({
  selector: 'app-request-feature',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './request-feature.page.html',
  styles: `
    .empty ion-icon {
      font-size: 72px;
      color: var(--first-text);
    }
  `,
})
export class RequestFeatureComponent extends ModalScreen<boolean> {
  private readonly websiteFeatures = inject(PromoteService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);

  readonly event = input<EventFixture>();
  readonly eventContactlabels = input<ContactLabel[]>();
  readonly page = input<SitePage>();
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();

  /**
   * Only fixtures have a team here, and it is the first of the event's labels. For other events it
   * is undefined, which leaves the team out of the title.
   */
  private readonly eventTeam = computed(() =>
    this.event()?.eventType === 'Fixture' ? this.eventContactlabels()?.[0] : undefined,
  );
  protected readonly understand = signal(true);
  protected readonly title = linkedSignal(() => {
    const event = this.event();
    if (!event) return this.page()?.title ?? '';
    // A fixture "Cup final" of the team "Under 12" becomes "Under 12 Cup final". Filtering removes
    // an absent name, so the title doesn't start with a space.
    return [this.eventTeam()?.name, event.title].filter(Boolean).join(' ');
  });
  protected readonly subtext = linkedSignal(() => (this.event() ? '' : (this.page()?.description ?? '')));
  /**
   * The explicit string type lets the person enter any text. Without it, the type would be limited
   * to the two literals.
   */
  protected readonly cta = linkedSignal<string>(() => (this.event() ? '' : 'Read more'));
  protected readonly message = signal('');
  /**
   * The optional field that is being edited. It stays visible while it is empty, so that the person can type a new
   * text.
   */
  protected readonly editedField = signal<'' | 'subtext' | 'cta'>('');
  /**
   * Stays false until the server has accepted the request, and is what the opener receives through
   * resultOnDismiss.
   */
  protected readonly success = signal(false);
  /**
   * The part of the request that depends on the kind of content. The constant types keep
   * contentType a literal, as WebsiteFeature needs.
   */
  private readonly contentFields = computed(() => {
    const event = this.event();
    if (event) {
      return {
        contentType: 'EventFixture' as const,
        pageUrl: `/events/event/${event.eventFixtureId}`,
        imageUrl: '',
        overideImageUrl: calcBackgroundImage(event, this.eventTeam()),
      };
    }

    const page = this.page();
    // The tag must match exactly, including its capitals. A page without tags is treated as an
    // article.
    const isMatchReport = page?.data.tags?.some(({ tagTitle }) => tagTitle === 'Match Report');
    return {
      contentType: isMatchReport ? ('matchReport' as const) : ('article' as const),
      pageUrl: page?.url ?? '',
      imageUrl: page?.bannerImageUrl ?? '',
    };
  });

  /**
   * Dismissing the form before a request has succeeded therefore gives false.
   */
  protected override resultOnDismiss(): boolean {
    return this.success();
  }

  protected readonly sendRequest = new Task(async () => {
    // Built once before the loader starts, so the request carries the time at which the person
    // sent it.
    const feature = this.createFeature();
    try {
      await this.loader.withLoader(() => this.websiteFeatures.requestFeature(feature));
      this.success.set(true);
    } catch (error) {
      // Errors of another type are passed on to the task. A RequestError ends here: the form stays
      // open with its input, and a message appears if isWorthReporting agrees.
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        void this.toasts.presentToast('requestFeature.failed');
      }
    }
  });

  private createFeature(): WebsiteFeature {
    // Id, manager and the three decision times start as NOT_SET, since the request is neither
    // stored nor answered at this point.
    const feature: WebsiteFeature = {
      websiteFeatureId: NOT_SET,
      dravoVoucherId: this.currentClub().dravoVoucherId,
      userAccountId: this.currentUser().userAccountId,
      requested: Date.now(),
      title: this.title(),
      message: this.message(),
      ...this.contentFields(),
      expiry: NOT_SET,
      activated: NOT_SET,
      denied: NOT_SET,
      managerId: NOT_SET,
    };
    // Optional texts that are empty are left out instead of being sent as "". For the button text
    // this matters later: ReelItemComponent saves one only if the request has one.
    const subtext = this.subtext();
    if (subtext) {
      feature.subtext = subtext;
    }
    const cta = this.cta();
    if (cta) {
      feature.cta = cta;
    }
    return feature;
  }
}

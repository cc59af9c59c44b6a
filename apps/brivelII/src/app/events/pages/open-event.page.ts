import { Component, computed, effect, inject, input, signal, untracked } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { EventDateIconComponent } from '@app/shared/components/event-date-icon.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { EventFixture } from '@common/wire/events';
import type { RefresherCustomEvent } from '@ionic/angular';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonCard } from '@ionic/angular/ion-card';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { IonNav } from '@ionic/angular/ion-nav';
import { IonRefresher } from '@ionic/angular/ion-refresher';
import { IonRefresherContent } from '@ionic/angular/ion-refresher-content';
import { IonSegment } from '@ionic/angular/ion-segment';
import { IonSegmentButton } from '@ionic/angular/ion-segment-button';
import { IonSkeletonText } from '@ionic/angular/ion-skeleton-text';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import {
  chevronBack,
  close,
  copyOutline,
  documentTextOutline,
  flagOutline,
  navigateOutline,
  peopleOutline,
  shirtOutline,
  trophyOutline,
} from 'ionicons/icons';
import { map } from 'rxjs';
import { AttendanceSummaryComponent } from '../components/attendance-summary.component';
import { EventItemComponent } from '../components/event-item.component';
import { EventVenueComponent } from '../components/event-venue.component';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventViewService } from '../data/event-view.service';

type Section = 'details' | 'teamsheet';

/** One event for everybody who is invited: a page of its own, beside the calendar, on a stack or in a modal. */
@Component({
  selector: 'app-open-event',
  imports: [
    AttendanceSummaryComponent,
    ContactLabelIconComponent,
    DateTimePipe,
    EventDateIconComponent,
    EventItemComponent,
    EventVenueComponent,
    IonButton,
    IonButtons,
    IonCard,
    IonContent,
    IonHeader,
    IonIcon,
    IonItem,
    IonLabel,
    IonList,
    IonRefresher,
    IonRefresherContent,
    IonSegment,
    IonSegmentButton,
    IonSkeletonText,
    IonTitle,
    IonToolbar,
    SafePipe,
    TranslatePipe,
    UserImageComponent,
  ],
  providers: [EventViewService],
  templateUrl: './open-event.page.html',
  styleUrl: './open-event.page.css',
})
export class OpenEventPage extends ModalScreen<void> {
  protected readonly view = inject(EventViewService);
  private readonly events = inject(EventFixtureService);
  private readonly language = inject(LanguageService);
  private readonly texts = inject(GeneralUtilsService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  protected readonly stack = inject(IonNav, { optional: true });
  protected readonly inOverlay = !!inject(IonModalToken, { optional: true });
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;

  /** From the address, or from who opens the page over others. */
  readonly eventFixtureId = input<string | number>();
  /** For who holds it already. */
  readonly event = input<EventFixture>();

  private readonly query = toSignal(
    inject(ActivatedRoute).queryParamMap.pipe(
      map((query) => ({ team: idIn(query.get('fromTeam')), chat: idIn(query.get('fromChat')) })),
    ),
    { initialValue: { team: 0, chat: 0 } },
  );
  protected readonly fromTeamId = computed(() => (this.inOverlay ? 0 : this.query().team));
  protected readonly fromChatId = computed(() => (this.inOverlay ? 0 : this.query().chat));

  protected readonly section = signal<Section>('details');
  protected readonly shown = computed(() => (this.view.hasTeamSheet() ? this.section() : 'details'));
  protected readonly title = computed(() => {
    const event = this.view.event();
    return event ? `event.kind.${event.eventType}` : '';
  });
  protected readonly getTeamsSentence = computed(() => {
    const names = this.view.eventContactLabels();
    const sentence = this.texts.getTeamsSentence(names, this.view.event()?.eventType ?? '');
    return sentence || (names.length ? this.language.text('event.everyone') : '');
  });

  constructor() {
    super();
    addIcons({
      ...{ chevronBack, close, copyOutline, documentTextOutline, flagOutline, navigateOutline },
      ...{ peopleOutline, shirtOutline, trophyOutline },
    });
    effect(() => {
      const event = this.event();
      this.view.given.set(event);
      const id = Number(this.eventFixtureId() ?? event?.eventFixtureId) || 0;
      this.view.eventFixtureId.set(id);
      untracked(() => this.section.set('details'));
      if (id > 0) untracked(() => void this.events.getInviteData(id));
    });
  }

  protected segmentChanged(section: unknown): void {
    this.section.set(section === 'teamsheet' ? section : 'details');
  }

  async doRefresh(refresher?: RefresherCustomEvent): Promise<void> {
    const id = this.view.event()?.eventFixtureId;
    if (id && (await this.events.getEventFixture(id))) await this.events.getInviteData(id, true);
    await refresher?.target.complete();
  }

  protected async onCancel(): Promise<void> {
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
      return;
    }
    if (this.inOverlay) return this.close();
    const [team, chat] = [this.fromTeamId(), this.fromChatId()];
    if (team || chat) {
      const chats = this.isMobile ? 'open' : 'open-md';
      await this.navigation.navigateBack(team ? `/app/club/team/${team}` : `/app/chats/${chats}/${chat}`);
      return;
    }
    const before = this.router.url;
    if (this.isMobile) await this.navigation.pop().catch(() => undefined);
    if (this.router.url !== before) return;
    const tab = /^\/app\/\w+(?=\/s\/)/.exec(before)?.[0];
    await this.navigation.navigateBack(tab ?? '/app/events');
  }
}

/** What an address says may be anything. */
function idIn(text: string | null): number {
  return text && /^\d+$/.test(text) ? Number(text) : 0;
}

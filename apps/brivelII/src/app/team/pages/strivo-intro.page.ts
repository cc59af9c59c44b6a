/*
 * Presents the fitness league as a list of short texts with icons, and ends in one main button.
 * The display input selects both the texts and the button: a manager can start a league, and
 * anybody else can connect. The modal does neither of these itself. It closes with 'start' or
 * 'connect' as its result and leaves the action to the code that opened it.
 */
import { Component, computed, inject, input } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { type Markup, markup } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { BOLD_VALUE, insertBoldValue } from '../data/bold-value';

/**
 * The order matters, because each icon is paired with a text by its position.
 */
const icons = ['footsteps-outline', 'walk-outline', 'podium-outline', 'share-social-outline'];

/** Explains the fitness league. Managers can start a league here, and members can take part. */
@Component({
  selector: 'app-strivo-intro',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head title="Strivo" />
    <ion-content>
      <ul class="card list">
        @for (slide of slides(); track slide.text) {
          <li><ion-icon [name]="slide.icon" aria-hidden="true" />{{ slide.text | translate }}</li>
        }
      </ul>
      <ion-button expand="block" fill="clear" (click)="readMore()">{{
        'strivo.intro.faq' | translate
      }}</ion-button>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (display() === 'Manager') {
          <ion-button expand="block" (click)="start()">{{ 'strivo.start' | translate }}</ion-button>
        } @else {
          <ion-button expand="block" (click)="connect()">{{ 'strivo.connect' | translate }}</ion-button>
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    li {
      display: flex;
      align-items: center;
      gap: var(--space-4);
      padding: var(--space-4);
    }
    li ion-icon {
      flex: none;
      font-size: 32px;
      color: var(--first-text);
    }
  `,
})
export class StrivoIntroComponent extends ModalScreen<'connect' | 'start'> {
  private readonly alerts = inject(AlertsService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);

  readonly display = input.required<'Player' | 'Manager'>();
  /**
   * Required although it may be undefined, so the opener has to pass it explicitly even when there
   * is no team.
   */
  readonly contactLabel = input.required<ContactLabel | undefined>();

  protected readonly slides = computed(() => {
    const audience = this.display();
    // The number of icons sets the number of slides: four for a player and five for a manager. The
    // texts are numbered from 1, so the third slide of a manager has podium-outline and the key
    // strivo.intro.manager3.
    const slideIcons = audience === 'Manager' ? [...icons, 'hand-left-outline'] : icons;
    return slideIcons.map((icon, index) => {
      const slideNumber = index + 1;
      return { icon, text: `strivo.intro.${audience.toLowerCase()}${slideNumber}` };
    });
  });

  protected async readMore(): Promise<void> {
    await this.tutorials.openTutorial('strivo', 'faq');
  }

  protected async connect(): Promise<void> {
    // Connecting is possible only in the native app. In a browser a toast says so, and the modal
    // stays open.
    if (this.isNative) {
      await this.close('connect');
    } else {
      await this.toasts.presentToast('strivo.onlyApp');
    }
  }

  protected async start(): Promise<void> {
    const isConfirmed = await this.alerts.confirm(
      'strivo.startTitle',
      this.composeStartQuestion(),
      'strivo.start',
    );
    // Without a confirmation the modal stays open, and its opener gets no result.
    if (isConfirmed) {
      await this.close('start');
    }
  }

  /** Asks whether to start a league, with "Strivo" and the name of the team in bold type. */
  private composeStartQuestion(): Markup {
    const teamName = this.contactLabel()?.name ?? '';
    // The name is first filled with a placeholder, which insertBoldValue replaces after the split.
    // A team whose own name contains "Strivo" therefore can't disturb the split.
    const question = this.language.text('strivo.startText', { name: BOLD_VALUE });
    // Expects the word "Strivo" once in the translation, before the name. "Start Strivo for X?"
    // would give "Start " and " for X?". The defaults cover a missing part, and parts after the
    // second are not used.
    const [textBefore = '', textAfter = ''] = question.split('Strivo');
    return markup`${textBefore}<strong>Strivo</strong>${insertBoldValue(textAfter, teamName)}`;
  }
}

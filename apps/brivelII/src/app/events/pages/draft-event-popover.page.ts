/*
 * Offers a single switch between draft and visible, and closes with the state that the person
 * chose. It saves nothing itself: whoever opened it gets the result and has to apply it.
 */
import { Component, inject, input } from '@angular/core';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Hides an event from invited people, or shows it to them. */
@Component({
  selector: 'app-draft-event-popover',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <header>
        <h2>{{ 'selectionManager.draft.title' | translate }}</h2>
        @if (alreadyDraft()) {
          <ion-icon name="checkmark-circle" [attr.aria-label]="'event.draft' | translate" />
        }
        <ion-button
          fill="clear"
          [attr.aria-label]="'selectionManager.draft.about' | translate"
          (click)="draftInfo($event)"
        >
          <ion-icon slot="icon-only" name="information-circle-outline" />
        </ion-button>
      </header>
      <ion-list>
        <ion-item button [detail]="false" (click)="go(!alreadyDraft())">
          <ion-icon slot="start" [name]="alreadyDraft() ? 'eye-outline' : 'eye-off-outline'" />
          <ion-label>{{
            'selectionManager.draft.' + (alreadyDraft() ? 'disable' : 'enable') | translate
          }}</ion-label>
        </ion-item>
      </ion-list>
    </ion-content>
  `,
  styles: `
    header {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
    header ion-button {
      margin-inline-start: auto;
    }
    h2 {
      font: var(--kit-title);
    }
    header > ion-icon {
      color: var(--yes);
      font-size: 20px;
    }
  `,
})
export class DraftEventPopoverComponent extends ModalScreen<{ makeDraft: boolean }> {
  private readonly moreInfo = inject(MoreInfoService);

  /**
   * Decides the icon, the text and what a tap asks for. For a draft, the tap calls go(false),
   * which asks to show the event; otherwise go(true) asks to hide it.
   */
  readonly alreadyDraft = input(false);

  protected go(makeDraft: boolean): void {
    // The result is the wanted new state, not the current one. Someone who leaves without tapping
    // the item sends no makeDraft from here.
    void this.close({ makeDraft });
  }

  protected draftInfo(tap: Event): void {
    const heading = 'events.settings.draftEvent';
    // Both translation keys share one stem, so the explanation must stay under
    // 'events.settings.draftEventExplain'. Renaming only one of the two keys breaks the pair.
    void this.moreInfo.moreInfo(tap, { heading, message: `${heading}Explain` });
  }
}

/*
 * Collects a question, its options and a switch for multiple answers, and hands the finished poll
 * to the `send` callback that the opener passes in. Typed text goes from the fields into signals;
 * `isReady` derives from these whether Send is enabled, and `hasChanges` whether anything was
 * entered. `saveQuestion` checks the entries again, refuses equal options, lets `createPoll` build
 * the object to send, and closes the form only if the callback reports success. Options carry a
 * local id for tracking, while their position in the list decides their order in the poll.
 */
import {
  afterNextRender,
  Component,
  computed,
  inject,
  Injector,
  input,
  signal,
  viewChildren,
} from '@angular/core';
import { focusField } from '@app/platform/data/physical-keyboard';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { PollQuestion } from '@common/wire/chats';
import type { ReorderEndCustomEvent } from '@ionic/angular';
import type { IonTextarea } from '@ionic/angular/ion-textarea';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Compared with the text as typed, spaces included: "a b" is just long enough, "ab" is too short.
 */
const MIN_QUESTION_LENGTH = 3;

/** The form for a new poll. */
@Component({
  selector: 'app-create-poll',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head showCancelButton [title]="'createPoll.title' | translate">
      <ion-buttons slot="end">
        @if (saveQuestion.running()) {
          <ion-spinner name="dots" />
        } @else {
          <ion-button fill="clear" class="send" [disabled]="!isReady()" (click)="saveQuestion.run()">
            {{ 'Send' | translate }}
          </ion-button>
        }
      </ion-buttons>
    </app-modal-head>
    <ion-content>
      <ion-textarea
        labelPlacement="stacked"
        rows="1"
        autoGrow
        autofocus
        [label]="'createPoll.question' | translate"
        [placeholder]="'createPoll.ask' | translate"
        [value]="questionText()"
        (ionInput)="questionText.set($event.detail.value ?? '')"
      />
      <section>
        <h2>{{ 'createPoll.options' | translate }}</h2>
        <ion-list>
          <ion-reorder-group [disabled]="false" (ionReorderEnd)="handleReorder($event)">
            @for (item of items(); track item.id; let last = $last; let at = $index) {
              <ion-item [lines]="last ? 'none' : 'full'">
                <ion-textarea
                  #option
                  rows="1"
                  autoGrow
                  [attr.aria-label]="'createPoll.option' | translate: { number: at + 1 }"
                  [placeholder]="'createPoll.add' | translate"
                  [value]="item.text"
                  (ionInput)="changeOptionText(item.id, $event.detail.value ?? '')"
                />
                @if (items().length > 2) {
                  <ion-button
                    slot="end"
                    fill="clear"
                    [attr.aria-label]="'createPoll.remove' | translate: { number: at + 1 }"
                    (click)="removeOption(item.id)"
                  >
                    <ion-icon slot="icon-only" name="close-outline" />
                  </ion-button>
                }
                <ion-reorder slot="end" />
              </ion-item>
            }
          </ion-reorder-group>
        </ion-list>
        <ion-button fill="outline" size="small" (click)="addOption()">
          <ion-icon slot="start" name="add-outline" />{{ 'createPoll.addOption' | translate }}
        </ion-button>
      </section>
      <ion-list>
        <ion-item lines="none">
          <ion-toggle [checked]="allowMultiple()" (ionChange)="allowMultiple.set($event.detail.checked)">
            {{ 'createPoll.allowMultiple' | translate }}
          </ion-toggle>
        </ion-item>
      </ion-list>
    </ion-content>
  `,
  styles: `
    h2 {
      font: var(--text-name);
    }
    .send {
      font-weight: 750;
    }
    ion-item ion-textarea {
      align-self: center;
      min-block-size: 0;
    }
    section > ion-button {
      justify-self: start;
    }
  `,
})
export class CreatePollComponent extends FormScreen<void> {
  private readonly clubs = inject(ClubService);
  private readonly account = inject(UserAccountService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly injector = inject(Injector);

  /**
   * Resolves to true once the poll is sent. After false the form stays open with its entries, so
   * the person can try again.
   */
  readonly send = input.required<(poll: PollQuestion) => Promise<boolean>>();

  protected readonly questionText = signal('');
  /**
   * A poll starts with two empty options. The template offers the remove button only while there
   * are more than two, which keeps the list from shrinking below that.
   */
  protected readonly items = signal([
    { id: 0, text: '' },
    { id: 1, text: '' },
  ]);
  protected readonly allowMultiple = signal(true);
  /**
   * Both parts must hold: "Go?" passes as a question, three spaces are long enough but blank and
   * so fail, and a single empty option keeps the whole form from being sent.
   */
  protected readonly isReady = computed(() => {
    const question = this.questionText();
    const hasQuestion = question.length >= MIN_QUESTION_LENGTH && !!question.trim();
    const areAllOptionsFilledIn = this.items().every(({ text }) => text.trim());
    return hasQuestion && areAllOptionsFilledIn;
  });
  private lastOptionId = 1;
  private readonly optionFields = viewChildren<IonTextarea>('option');

  /**
   * Looks only at text that isn't blank. Reordering empty options or flipping the switch for
   * multiple answers doesn't count as a change.
   */
  protected readonly hasChanges = () =>
    !!this.questionText().trim() || this.items().some(({ text }) => !!text.trim());

  protected changeOptionText(id: number, text: string): void {
    // Builds a new array with a new object for the changed option, because a signal that gets the
    // same array back doesn't notify its readers. The other options keep their objects and their
    // order.
    this.items.update((items) => items.map((item) => (item.id === id ? { id, text } : item)));
  }

  protected addOption(): void {
    this.lastOptionId++;
    const newOption = { id: this.lastOptionId, text: '' };
    this.items.update((items) => [...items, newOption]);
    // The field of the new option exists only after the next rendering, so the focus has to wait
    // for it. New options go to the end, hence `at(-1)`. The injector is passed because a click
    // handler runs outside an injection context, where `afterNextRender` would otherwise throw.
    afterNextRender(() => void focusField(this.optionFields().at(-1)), { injector: this.injector });
  }

  /**
   * Doesn't check for a minimum itself but relies on the template to hide the button when two
   * options are left.
   */
  protected removeOption(id: number): void {
    this.items.update((items) => items.filter((item) => item.id !== id));
  }

  protected handleReorder({ detail }: ReorderEndCustomEvent): void {
    // Ionic's `complete` ends the drag and returns the list in its new order: dragging A to the
    // end of A, B, C gives B, C, A. It moves the entry within the array it receives, so it gets a
    // copy instead of the signal's own array.
    this.items.set(detail.complete([...this.items()]));
  }

  protected readonly saveQuestion = new Task(async () => {
    if (!this.isReady()) return;

    // Options that differ only in case or outer spaces count as equal. "Yes" and " yes " both
    // become "yes", so the set has 1 entry for 2 texts and the poll is refused with a toast.
    const answerTexts = this.items().map(({ text }) => text.trim().toLocaleLowerCase());
    const hasDuplicates = new Set(answerTexts).size < answerTexts.length;
    if (hasDuplicates) {
      await this.toasts.presentToast('createPoll.twice');
      return;
    }

    // Read into a variable first, because `send` is a signal that holds the callback: the first
    // call returns the function, the second one runs it.
    const sendPoll = this.send();
    const isSent = await sendPoll(this.createPoll());
    if (isSent) {
      await this.close();
    }
  });

  /**
   * Expects entries that `saveQuestion` has already checked, as it validates nothing itself.
   */
  private createPoll(): PollQuestion {
    const { userAccountId } = this.account.getCurrentUser();
    // The position after any dragging becomes `orderIndex`, so the first option in the list gets 0
    // whatever its local id is. The local ids stay in the form; the ids in the poll are all 0.
    const pollAnswerOptions = this.items().map(({ text }, orderIndex) => ({
      pollAnswerOptionId: 0,
      pollQuestionId: 0,
      value: '',
      linked: 0,
      orderIndex,
      answerText: text,
    }));
    return {
      pollQuestionId: 0,
      questionText: this.generalUtils.encode4HTML(this.questionText()),
      allowMultipleAnswers: this.allowMultiple(),
      type: 'BASIC',
      dravoVoucherId: this.clubs.getCurrentClub().dravoVoucherId,
      created: 0,
      edited: 0,
      createdById: userAccountId,
      editedById: userAccountId,
      pollAnswerOptions,
      pollAnswers: [],
    };
  }
}

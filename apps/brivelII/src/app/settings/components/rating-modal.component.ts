import { Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormControl, ReactiveFormsModule, Validators } from '@angular/forms';
import { ChatService } from '@app/chats/data/chat.service';
import { escapeTypedText } from '@app/chats/data/message-text';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import type { Conversation } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';

const MAX_STARS = 5;
const STORE_NAMES = { android: 'the Play Store', ios: 'the App Store', web: 'Trustpilot' };

/**
 * Asks for a rating from one to five stars. People who give five stars are invited to write a public review. With fewer
 * stars, they can send a comment to the support team.
 */
@Component({
  selector: 'app-rating-modal',
  imports: [ionic, ModalHeadComponent, ReactiveFormsModule, TranslatePipe],
  templateUrl: './rating-modal.component.html',
  styleUrl: './rating-modal.component.css',
})
export class RatingModalComponent extends ModalScreen<void> {
  private readonly analytics = inject(AnalyticsService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly chats = inject(ChatService);
  private readonly platform = inject(PlatformService);
  private readonly smallScreen = innerWidth <= 560;

  readonly conversation = input.required<Conversation>();

  protected readonly onApp = this.platform.isNative;
  private readonly isOnPhone = this.onApp || this.smallScreen;
  protected readonly store = this.platform.name;
  protected readonly stars = [1, 2, 3, 4, 5];
  protected readonly rating = signal(0);
  protected readonly giveReview = signal(false);
  protected readonly leaveOtherReview = signal(false);
  protected readonly titleString = signal<'feedback' | 'none' | 'noProblem'>('feedback');
  private storeLink = '';

  protected readonly commentText = new FormControl('', {
    nonNullable: true,
    validators: [Validators.required, Validators.minLength(5), Validators.maxLength(2000)],
  });
  private readonly formState = toSignal(this.commentText.statusChanges, {
    initialValue: this.commentText.status,
  });
  protected readonly canContinue = computed(() =>
    this.giveReview() ? this.formState() === 'VALID' : this.rating() > 0,
  );

  /** Sends a text to the support team. Without one, sends the comment that the person has typed. */
  protected async sendFeedback(text?: string): Promise<void> {
    const { conversationId, conversationHash } = this.conversation();
    const typedComment = `${this.rating()} Star Review <br><br>${escapeTypedText(this.commentText.value)}`;
    const newMessage = this.chats.newMessage(text ?? typedComment);
    const message = { ...newMessage, conversationId, conversationHash };
    // Don't wait for the answer. The chat shows whether the message was sent.
    void this.chats.sendMessageMkII(message, this.conversation());
    await this.close();
  }

  constructor() {
    super();
    this.analytics.emitEvent('rating', 'seenRatingModal');
  }

  protected rate(stars: number): void {
    const hasConfirmedRating = this.giveReview() || this.leaveOtherReview();
    if (!hasConfirmedRating) {
      this.rating.set(stars);
    }
  }

  protected async done(): Promise<void> {
    if (this.giveReview()) {
      await this.sendFeedback();
      return;
    }

    this.analytics.emitEvent('rating', `feedbackRating_${this.rating()}`);
    if (this.rating() === MAX_STARS) {
      this.inviteToReview();
    } else {
      this.askForFeedback();
    }
  }

  /** Asks the person to write a public review, in a store or on a website. */
  private inviteToReview(): void {
    this.leaveOtherReview.set(true);
    this.titleString.set('none');
    this.storeLink = Environment.reviewPages[this.store];
    if (!this.isOnPhone) {
      this.goFullHeight();
    }
  }

  /** Skips the public review and offers to send a comment instead. */
  protected skip(): void {
    this.leaveOtherReview.set(false);
    this.titleString.set('noProblem');
    this.openCommentForm();
    if (this.isOnPhone) {
      this.goFullHeight();
    }
  }

  private openCommentForm(): void {
    this.giveReview.set(true);
  }

  protected async leaveReview(): Promise<void> {
    // Open the store before anything else, because browsers only allow a new window during a tap.
    void this.browser.sysOpenUrl(this.storeLink);
    await this.sendFeedback(`${this.rating()} star review on ${STORE_NAMES[this.store]}`);
  }

  private askForFeedback(): void {
    this.goFullHeight();
    this.openCommentForm();
  }

  private goFullHeight(): void {
    document.getElementById('rating-modal')?.classList.add('rating-modal--full-height');
  }
}

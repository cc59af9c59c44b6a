/*
 * Wraps the message composer in a page and keeps its text as a draft in the browser session. An
 * effect copies the composer's text to the draft as it changes, and its first complete run may put
 * an earlier draft back. Destroying the page removes the draft, and leaving it is up to the
 * composer.
 */
import { Component, effect, inject, type OnDestroy, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ManageService } from '@app/home/data/manage.service';
import { ignoreUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { ClubService } from '@app/session/data/club.service';
import { readDraft, storeDraft } from '@app/session/data/drafts';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { PushNotificationsComponent } from './push-notifications.page';

/**
 * The account and club are stored with the text, so that a draft only returns to the same person
 * in the same club.
 */
interface MessageDraft {
  userAccountId: number;
  club: string;
  text: string;
}

/**
 * The page for messages to many people in the club's administration. It has no inputs of its own, so that a link can't
 * fill in the message.
 */
@Component({
  selector: 'app-send-notifications',
  imports: [PushNotificationsComponent],
  template: `<app-push-notifications class="ion-page" />`,
})
export class SendNotificationsPage implements OnDestroy {
  private readonly club = toSignal(inject(ClubService).currentClub);
  private readonly user = toSignal(inject(UserAccountService).currentUser);
  private readonly composer = viewChild.required(PushNotificationsComponent);
  private isDraftRestored = false;

  constructor() {
    inject(ManageService).setChildOpen('notifications');
    effect(() => this.keepDraft());
  }

  /** Keeps the unsent message during a reload, because phones may close the page while somebody uses another app. */
  private keepDraft(): void {
    // The user and club may still be loading. The effect runs again when they arrive, and until
    // then nothing is restored or overwritten.
    const { userAccountId } = this.user() ?? {};
    const { club } = this.club() ?? {};
    const { messageText } = this.composer();
    if (!userAccountId || !club) return;

    const draft = readDraft<MessageDraft>(draftStorageKeys.broadcast);
    const isOwnDraft = draft?.userAccountId === userAccountId && draft.club === club;
    // Restoring happens once. Without the flag, deleting the last character would leave the field
    // empty while the stored draft still held that character, and it would come back.
    if (!this.isDraftRestored && isOwnDraft && !messageText()) {
      messageText.set(draft.text);
    }
    this.isDraftRestored = true;
    // Reads the text after a possible restore, so the restored draft isn't overwritten with ''.
    // This read also makes the effect follow later typing.
    const newDraft: MessageDraft = { userAccountId, club, text: messageText() };
    storeDraft(draftStorageKeys.broadcast, newDraft);
  }

  ngOnDestroy(): void {
    // A browser reload doesn't run this hook, which is why the draft survives one.
    sessionStorage.removeItem(draftStorageKeys.broadcast);
  }

  async canDeactivate(): Promise<boolean> {
    const composer = this.composer();
    const canLeave = await composer.canDeactivate();
    if (canLeave) {
      // Only runs once the composer has agreed to leave; if the person stays, its changes still
      // count as unsaved.
      ignoreUnsavedChanges(composer);
    }
    return canLeave;
  }
}

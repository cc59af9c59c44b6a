/*
 * Shows a prompt with the join code and a button that shares the join link, for a team if
 * `contactLabel` is set and otherwise for the club. The code is loaded again when the label or the
 * club changes, and the share button works independently of that loading. Closing depends on the
 * surroundings: a popover is dismissed directly, while elsewhere the parent is told by an event to
 * remove the prompt.
 */
import {
  booleanAttribute,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  output,
  resource,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService, noClub } from '@app/session/data/club.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { JoinLinkService } from '../data/join-link.service';

/** Offers to share the link with which people join the club or a team. It appears on home and in a popover. */
@Component({
  selector: 'app-invite-contacts-prompt',
  imports: [ionic, TranslatePipe],
  template: `
    <div class="head">
      <h2>
        {{
          (contactLabel() ? 'addMember.promptTeam' : 'addMember.prompt')
            | translate: { name: contactLabel()?.name ?? currentClub().title }
        }}
      </h2>
      <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="dismiss()">
        <ion-icon slot="icon-only" name="close" />
      </ion-button>
    </div>
    <p class="soft">
      {{ (mustBeAccepted() ? 'addMember.promptWaits' : 'addMember.promptText') | translate }}
    </p>
    @if (joinCode.hasValue() && joinCode.value()) {
      <p>
        {{ 'addMember.code' | translate }} <strong>{{ joinCode.value() }}</strong>
      </p>
    } @else if (joinCode.isLoading()) {
      <p aria-hidden="true">&nbsp;</p>
    }
    <ion-button expand="block" (click)="shareClubLink()">
      <ion-icon slot="start" name="share-outline" aria-hidden="true" />
      {{ 'addMember.shareUrl' | translate }}
    </ion-button>
  `,
  styleUrl: './invite-contacts.component.css',
  host: { class: 'card' },
})
export class InviteContactsComponent {
  private readonly userActions = inject(UserActionService);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef);
  private readonly joinLinks = inject(JoinLinkService);

  readonly contactLabel = input<ContactLabel>();
  /** True if this component is part of a team's list of members. */
  readonly isTeam = input(false, { transform: booleanAttribute });
  /**
   * This isn't emitted inside a popover, because the component dismisses the popover itself.
   */
  readonly dismissSharePrompt = output();

  /**
   * `noClub` stands in until the first club arrives, so the template and the computed values can
   * read the club's fields from the start.
   */
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  /** Whether new members have to wait until the club accepts them. */
  protected readonly mustBeAccepted = computed(
    () => this.currentClub().registrationSettings?.waitingRoom !== false,
  );
  /**
   * The params are a new object at each computation, so they are compared by their fields. If the
   * club's record changes but its `club` value and the label stay the same, the code isn't loaded
   * again.
   */
  protected readonly joinCode = resource({
    params: shallowEqualComputed(() => ({ label: this.contactLabel(), club: this.currentClub().club })),
    // The loader reads only the label. The club is still part of the params, because without it a
    // switch to another club with no label set wouldn't trigger a new load.
    loader: ({ params: { label } }) => this.joinLinks.getJoinCode(label),
  });

  protected shareClubLink(): Promise<void> {
    return this.joinLinks.shareClubLink(this.contactLabel());
  }

  /**
   * Whether the prompt is in a popover is read from the document at the moment of closing, so no
   * input has to say so. A dismissal in a popover ends there, without recording anything.
   */
  protected async dismiss(): Promise<void> {
    const popover = this.host.nativeElement.closest('ion-popover');
    if (popover) {
      await popover.dismiss();
      return;
    }
    // Only a dismissal outside a team's list is recorded, so closing the prompt for one team
    // doesn't count as dismissing the general one.
    if (!this.isTeam()) {
      this.userActions.recordOnce('dismissedInviteMorePrompt');
    }
    this.dismissSharePrompt.emit();
  }
}

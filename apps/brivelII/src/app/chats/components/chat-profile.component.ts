/*
 * Shows a contact's profile page in a pane and makes the pane behave like the modal that the page
 * expects. The page is loaded when the component is created, and it gets this component's own
 * element as its modal, so dismissing it emits `closed`.
 */
import { Component, ElementRef, inject, input, output, signal, type Type } from '@angular/core';
import { contactDetail } from '@app/member/member.screens';
import { ionic } from '@app/shared/ionic';
import { IonModalToken } from '@ionic/angular/ion-modal-token';

/** The profile of the other person, beside the chat. */
@Component({
  selector: 'app-chat-profile',
  imports: [ionic],
  template: `
    @if (profilePage(); as page) {
      @for (id of [contactId()]; track id) {
        <ion-nav [root]="page" [rootParams]="{ contactId: id }" />
      }
    }
  `,
  styles: `
    :host {
      position: relative;
      display: block;
      overflow: hidden;
      border-inline-start: 1px solid var(--line);
    }
  `,
  providers: [
    // The profile page expects to be in a modal, which it closes. Here it closes the pane beside the chat instead.
    { provide: IonModalToken, useFactory: createModalForPane },
  ],
})
export class ChatProfileComponent {
  /**
   * The template loops over a list with just this id. A new id therefore replaces the whole
   * `ion-nav`, rather than leaving the old profile in it.
   */
  readonly contactId = input.required<number>();
  readonly closed = output<void>();

  protected readonly profilePage = signal<Type<unknown> | undefined>(undefined);

  constructor() {
    void contactDetail().then((page) => this.profilePage.set(page));
  }
}

/**
 * Runs in the component's own injector, so both injected values belong to this pane.
 */
function createModalForPane() {
  const pane = inject(ChatProfileComponent);
  const { nativeElement: element } =
    inject<ElementRef<HTMLElement & Pick<HTMLIonModalElement, 'canDismiss'>>>(ElementRef);
  const closePane = async (data?: unknown, role?: string): Promise<boolean> => {
    let canClose = true;
    if (typeof element.canDismiss === 'function') {
      canClose = await element.canDismiss(data, role);
    }
    // Emits only if the page's `canDismiss` agrees.
    if (canClose) {
      pane.closed.emit();
    }
    return canClose;
  };
  const paneAsModal = Object.assign(element, { dismiss: closePane });
  return paneAsModal;
}

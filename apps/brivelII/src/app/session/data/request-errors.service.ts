import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { NOT_A_MEMBER_MESSAGE } from '@common/wire/connection';
import type { Frame, Method } from '@common/wire/wire';
import { queueRules, savesUserInput } from './queue-rules';
import { type FailureReason, RequestError } from './request-error';
import type { QueuedRequest, SocketRequest } from './request-queue';

/** A message quotes at most this many characters of a text that wasn't saved. */
const MAX_QUOTED_LENGTH = 60;

/** Describes why requests have failed, and tells the person if nobody else does. */
@Service()
export class RequestErrorsService {
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);

  createRefusalError({ responseMessage, responseData }: Frame): RequestError {
    const message = responseMessage
      ? this.language.translateServerMessage(responseMessage)
      : this.errorText('refused');
    const reason = responseMessage === NOT_A_MEMBER_MESSAGE ? 'club' : 'refused';
    return new RequestError(message, reason, responseData, responseMessage);
  }

  /** After a change of the club, the person only needs to know about a refusal if their own input wasn't saved. */
  reportRefusalInPreviousClub({ wsSendData }: QueuedRequest, { message }: RequestError): void {
    if (savesUserInput(wsSendData.method)) {
      void this.toasts.presentToast(message, 'socketErrors.leftClub');
    }
  }

  /**
   * Tells the person that something wasn't saved, although they have left its page or restarted the app. They can try
   * it again.
   */
  reportLateRefusal(
    request: SocketRequest,
    { message }: RequestError,
    send: (request: SocketRequest) => void,
  ): void {
    const getQuotedText = queueRules.quotedTextOf[request.method as Method];
    const quotedText = getQuotedText?.(request);
    const mustReport = typeof quotedText === 'string';
    if (!mustReport) return;

    const title = quotedText
      ? this.language.text('socketErrors.notSaved', { words: quotedText.slice(0, MAX_QUOTED_LENGTH) })
      : 'socketErrors.wasNotSaved';
    const sendAgain = () => send({ ...request, metadata: { uuid: crypto.randomUUID() } });
    void this.toasts.presentToast(message, title, { text: 'Try again', action: sendAgain });
  }

  /** Logs an error from the server. Errors of chat messages and payments are also shown to the person. */
  reportServerError(message: string): void {
    const isIgnored = queueRules.unreportedErrors.some((method) => message.includes(method));
    if (isIgnored) return;

    const isAboutChatMessage = message.includes('sendMessageMkII');
    const isAboutPayment = message.includes('Intent');
    if (isAboutChatMessage) {
      void this.toasts.presentToastWithOptions('chat.cantSendMessage', 'chat.cantSendTitle');
    } else if (isAboutPayment) {
      void this.toasts.presentToast(this.language.text('socketErrors.ofPayment', { message }));
    }
    console.warn(`SocketError of ${message}`);
  }

  createError(reason: FailureReason): RequestError {
    return new RequestError(this.errorText(reason), reason);
  }

  private errorText(reason: FailureReason): string {
    return this.language.text(`socketErrors.${reason}`);
  }
}

/*
 * Shows a small tile with the picture and type icon of a message's first attachment, and "+2" if
 * there are three attachments. `firstAttachment` reduces the different kinds of attachment to one
 * shape, so the template needs no cases.
 */
import { Component, computed, input } from '@angular/core';
import { isImageUrl } from '@app/shared/data/files/thumbnails';
import { StoreImageDirective } from '@app/shared/directives/store-image.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ConversationMessage } from '@common/wire/chats';

/** The first attachment of a message that is being forwarded, with the number of further ones. */
@Component({
  selector: 'app-forward-message',
  imports: [ionic, StoreImageDirective],
  template: `
    @if (firstAttachment(); as file) {
      <div [appStoreImage]="file.picture">
        <ion-icon [name]="file.icon" size="small" />
        @if (message().attachments.length > 1) {
          <span>+{{ message().attachments.length - 1 }}</span>
        }
      </div>
    }
  `,
  styles: `
    div {
      display: flex;
      align-items: end;
      gap: 4px;
      inline-size: 72px;
      block-size: 54px;
      padding: 4px;
      border-radius: var(--radius-control);
      background: var(--sunk) center / cover;
      font: var(--text-note);
      font-weight: 700;
    }
    ion-icon,
    span {
      padding: 2px;
      border-radius: 6px;
      background: var(--card);
    }
  `,
})
export class ForwardMessagePreviewComponent {
  readonly message = input.required<ConversationMessage>();

  protected readonly firstAttachment = computed(() => {
    const [attachment] = this.message().attachments;
    // Without attachments the template renders nothing at all.
    if (!attachment) return undefined;

    const { contentType, sketchData, sessionData } = attachment;
    // These attachments keep their path in `sessionData`. The path serves as the picture only if
    // it belongs to an image, and the icon is a document in either case.
    if (contentType === 'SessionEntity') {
      const filePath = sessionData?.resourceLocation;
      return { picture: filePath && isImageUrl(filePath) ? filePath : '', icon: 'document-outline' };
    }

    // A type such as `video/mp4` gives the camera icon. Without `sketchData` the result is
    // undefined, and the image icon is used.
    const isVideo = sketchData?.mimeType.includes('video');
    return { picture: sketchData?.imageSource ?? '', icon: isVideo ? 'videocam-outline' : 'image-outline' };
  });
}

import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { toLinkUrl } from '@app/platform/data/urls';
import { formatSelection } from '../format-selection';

/** Gives words within a text a link. */
@Injectable({ providedIn: 'root' })
export class LinkDialogService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  /**
   * To what is selected in a text that is being written. An empty address takes the link away. `headings` are the names
   * of those on the same page.
   */
  async linkSelection(headings: readonly string[] = []): Promise<void> {
    const selection = getSelection();
    const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
    const place = range?.startContainer;
    const within = place instanceof Element ? place : place?.parentElement;
    const editor = within?.closest<HTMLElement>('[contenteditable]');
    if (!selection || !range || !editor) return;

    const link = within?.closest('a');
    const address = await this.ask(link?.getAttribute('href') ?? '', headings);
    // Who turned back goes on at the same words, too.
    editor.focus();
    selection.removeAllRanges();
    if (link && address !== undefined) {
      range.selectNodeContents(link);
    }
    selection.addRange(range);
    if (address === undefined) return;

    const text = escapeMarkup(address);
    if (!address) {
      formatSelection('unlink');
    } else if (!range.collapsed) {
      formatSelection('createLink', address);
    } else {
      formatSelection(
        'insertHTML',
        `<a href="${text}">${text.replace(/^(https?:\/\/|mailto:|tel:)/, '')}</a>`,
      );
    }
  }

  /** Nothing when the person turned back. What is no address stays to be corrected. */
  private async ask(known: string, headings: readonly string[]): Promise<string | undefined> {
    let answer: string | undefined;
    const alert = await this.alerts.create({
      header: 'richText.link',
      inputs: [{ name: 'address', type: 'text', placeholder: 'https://', value: known }],
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        {
          text: 'Ok',
          handler: ({ address }: { address: string }) => {
            const typed = address.trim();
            if (headings.includes(typed)) {
              answer = `#${typed}`;
            } else {
              answer = typed && address !== known ? toLinkUrl(address) : typed;
            }
            if (answer === undefined) {
              alert.message = escapeMarkup(this.language.text('richText.noLink'));
            }
            return answer !== undefined;
          },
        },
      ],
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    return role === 'cancel' || role === 'backdrop' ? undefined : answer;
  }
}

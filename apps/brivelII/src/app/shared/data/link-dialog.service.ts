import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { toLinkUrl } from '@app/platform/data/urls';
import { formatSelection } from '../format-selection';

/** Asks for an address and adds a link to the selected text. */
@Injectable({ providedIn: 'root' })
export class LinkDialogService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  /**
   * Adds a link to the selected text in an editor, or removes it if the address is empty. `headings` are the headings
   * of the same page, to which links can lead.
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
    // Restore the selection, also if the person cancels.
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

  /** Returns the address, or undefined if the person cancels. The dialog stays open until the address is valid. */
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

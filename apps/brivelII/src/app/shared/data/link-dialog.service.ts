import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { toLinkUrl } from '@app/platform/data/urls';
import { formatSelection } from '../format-selection';

/** Asks for an address and adds a link to the selected text. */
@Service()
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
    const startNode = range?.startContainer;
    const startElement = startNode instanceof Element ? startNode : startNode?.parentElement;
    const editor = startElement?.closest<HTMLElement>('[contenteditable]');
    if (!selection || !range || !editor) return;

    const existingLink = startElement?.closest('a');
    const address = await this.askForAddress(existingLink?.getAttribute('href') ?? '', headings);
    const isCancelled = address === undefined;
    // The dialog has taken the focus, so restore the selection, even if the person has cancelled.
    editor.focus();
    selection.removeAllRanges();
    if (existingLink && !isCancelled) {
      range.selectNodeContents(existingLink);
    }
    selection.addRange(range);
    if (!isCancelled) {
      setLink(address, range.collapsed);
    }
  }

  /** Returns the address, or undefined if the person cancels. The dialog stays open until the address is valid. */
  private async askForAddress(
    currentAddress: string,
    headings: readonly string[],
  ): Promise<string | undefined> {
    let address: string | undefined;
    const acceptAddress = (text: string): boolean => {
      address = addressFromText(text, currentAddress, headings);
      const isValid = address !== undefined;
      if (!isValid) {
        alert.message = escapeMarkup(this.language.text('richText.noLink'));
      }
      return isValid;
    };
    const alert = await this.alerts.create({
      header: 'richText.link',
      inputs: [{ name: 'address', type: 'text', placeholder: 'https://', value: currentAddress }],
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'Ok', handler: (fields: { address: string }) => acceptAddress(fields.address) },
      ],
    });
    await alert.present();
    const { role } = await alert.onDidDismiss();
    const isCancelled = role === 'cancel' || role === 'backdrop';
    return isCancelled ? undefined : address;
  }
}

/** Returns the address for a link, or undefined if the text is no address. `headings` lead to a part of the same page. */
function addressFromText(
  text: string,
  currentAddress: string,
  headings: readonly string[],
): string | undefined {
  const typedText = text.trim();
  if (headings.includes(typedText)) return `#${typedText}`;

  const isUnchanged = !typedText || text === currentAddress;
  return isUnchanged ? typedText : toLinkUrl(text);
}

/** Changes the selected text into a link, or removes the link if the address is empty. */
function setLink(address: string, isNothingSelected: boolean): void {
  if (!address) {
    formatSelection('unlink');
  } else if (isNothingSelected) {
    const escapedAddress = escapeMarkup(address);
    const linkText = escapedAddress.replace(/^(https?:\/\/|mailto:|tel:)/, '');
    formatSelection('insertHTML', `<a href="${escapedAddress}">${linkText}</a>`);
  } else {
    formatSelection('createLink', address);
  }
}

import type { LanguageService } from '@app/platform/data/language.service';
import { sectionTags } from '@common/registration-options';

/** A heading of the form in the person's language, as far as it is one of the usual ones. */
export function sectionName(tag: string, language: LanguageService): string {
  const known = sectionTags.findIndex((usual) => usual.toLowerCase() === tag.trim().toLowerCase());
  return known < 0 ? tag : language.text(`regForms.sections.${known}`);
}

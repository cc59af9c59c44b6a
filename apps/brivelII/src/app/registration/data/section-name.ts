import type { LanguageService } from '@app/platform/data/language.service';
import { sectionTags } from '@common/registration-options';

/** Translates the heading of a section if it is one of the standard ones. */
export function sectionName(tag: string, language: LanguageService): string {
  const known = sectionTags.findIndex((usual) => usual.toLowerCase() === tag.trim().toLowerCase());
  return known < 0 ? tag : language.text(`regForms.sections.${known}`);
}

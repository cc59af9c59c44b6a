import type { LanguageService } from '@app/platform/data/language.service';
import { sectionTags } from '@common/registration-options';

/** Translates the title of a section if it is one of Brivel's standard titles. Clubs can also write their own. */
export function translateSectionTitle(title: string, language: LanguageService): string {
  const normalisedTitle = title.trim().toLowerCase();
  const standardIndex = sectionTags.findIndex(
    (standardTitle) => standardTitle.toLowerCase() === normalisedTitle,
  );
  return standardIndex < 0 ? title : language.text(`regForms.sections.${standardIndex}`);
}

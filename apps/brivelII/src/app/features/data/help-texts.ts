import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { firstValueFrom } from 'rxjs';

export interface Faq {
  question: string;
  answer: string;
}

/** Returns the texts inside all elements with this tag. */
function textsInside(text: string, tag: string): string[] {
  const elements = text.matchAll(new RegExp(`<${tag}>(.*?)</${tag}>`, 'gs'));
  return Array.from(elements, ([, content = '']) => content.trim());
}

/**
 * Reads the questions and answers of a help page. Returns an empty list if there aren't as many answers as questions.
 */
export function readFaq(text: string): Faq[] {
  const questions = textsInside(text, 'question');
  const answers = textsInside(text, 'answer');
  if (questions.length !== answers.length) return [];
  return questions.map((question, index) => ({ question, answer: answers[index] ?? '' }));
}

export const readArticle = (text: string) => ({ bodyContent: textsInside(text, 'bodyContent')[0] ?? '' });

/** Loads the texts of help pages, each of which is in its own file. */
@Service()
export class HelpTexts {
  private readonly http = inject(HttpService);

  /** Returns an empty text if the file can't be loaded. */
  read(address: string): Promise<string> {
    return firstValueFrom(this.http.absoluteGetText(address)).catch(() => '');
  }
}

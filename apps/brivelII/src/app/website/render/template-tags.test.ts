/*
 * Converts markup with `toServerTemplate` and renders it with EJS, to show that inserted tags run
 * while typed ones come out as plain text.
 */
import ejs from 'ejs';
import { expect, it } from 'vitest';
import { dirRoute, include, templateTag, toServerTemplate } from './template-tags';

const serve = (markup: string, data = {}) =>
  ejs.render(
    toServerTemplate(markup),
    { dirRoute: '/sites/tern', viewPath: '', ...data },
    {
      // Answers with the requested path in brackets, so that no files are needed and the output
      // shows what was included.
      includer: (path: string) => ({ template: `[${path}]` }),
    },
  );

it('inserts its own tags into texts and attributes', () => {
  expect(serve(`<a href="${dirRoute}/news">News</a>${include('menu')}`)).toBe(
    '<a href="/sites/tern/news">News</a>[partials/menu.ejs]',
  );
  const loop = `${templateTag('<% for (const item of newsJson) { %>')}<i>${templateTag('<%= item %>')}</i>${templateTag('<% } %>')}`;
  expect(serve(loop, { newsJson: ['a', '<b>'] })).toBe('<i>a</i><i>&lt;b&gt;</i>');
});

it.each([
  '<%= process.exit() %>',
  '<%- include("/etc/passwd") %>',
  '<% throw 1 %>',
  '<%% and %%> and -%> and _%>',
  '2 => 3, 50%>40%, //comment',
])('shows typed text unchanged: %s', (typed) => {
  // Text and attributes are escaped differently when serialised, so the typed string is tried in
  // both.
  const box = document.createElement('div');
  box.textContent = typed;
  box.title = typed;
  const page = document.createElement('div');
  page.innerHTML = serve(box.outerHTML);
  expect(page.textContent).toBe(typed);
  expect(page.querySelector('div')?.title).toBe(typed);
});

// The quote in this name would end the string inside the include tag, and the rest would run as
// code.
it('rejects a part’s name that contains code', () => {
  expect(() => include("menu' + process.env + '")).toThrow('valid name');
});

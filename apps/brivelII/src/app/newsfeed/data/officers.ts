import { areFamily, isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { NewsfeedPost } from '@common/wire/newsfeed';

/**
 * The officers who decide about a reported post: those responsible for safeguarding, or else all administrators. The
 * post's author is never among them, and the author's family only if the club has no other administrator.
 */
export function officersForReport(
  post: Pick<NewsfeedPost, 'userAccountId'>,
  members: readonly Contact[],
): Contact[] {
  const administrators = members.filter(
    (member) =>
      member.voucherAdministrator && !isDeletedMember(member) && member.userAccountId !== post.userAccountId,
  );
  const author = members.find(({ userAccountId }) => userAccountId === post.userAccountId);
  const unrelatedAdministrators = administrators.filter(
    (member) => !areFamily(member, author ?? post, member.addressBookId),
  );
  const candidates = unrelatedAdministrators.length ? unrelatedAdministrators : administrators;
  const safeguarding = candidates.filter(({ address }) => address.clubAccesses?.roleRef === 'safeGuarding');
  return safeguarding.length ? safeguarding : candidates;
}

/*
 * Shows initials at once and lays a picture over them when there is one to show. The effect asks
 * the bridge for the address's digest, but only while the setting allows pictures, and the digest
 * then forms the image's path. A failed request or image leaves the initials standing.
 */
import { useEffect, useState } from 'react';
import { avatarPath } from '../../../shared/avatars.ts';
import { personInitials } from '../../../shared/meetings/view/speakerRoster.ts';
import { bridge } from '../../bridge/index.ts';
import { useSettingsStore } from '../../settings/index.ts';
import { classNames } from './classNames.ts';
import './personAvatar.css';

interface PersonAvatarProps {
  email: string | null;
  displayName: string | null;
  /** In pixels. */
  size?: number;
  className?: string;
}

/** Pixels. Smaller ones mostly stand in a row that overlaps. */
const TWO_LETTERS_FROM = 24;

/** A person's initials, and the picture that they have published for their address where the user wants to see it. */
export function PersonAvatar({ email, displayName, size = 24, className }: PersonAvatarProps) {
  // The digest keeps the address it was made for, so that after a change of `email` the earlier
  // person's picture is not shown while the new digest is awaited.
  const [picture, setPicture] = useState<{ email: string; digest: string } | null>(null);

  const showsPictures = useSettingsStore((state) => state.showPeoplePictures);

  useEffect(() => {
    if (!email || !showsPictures) return;
    // Cleared when the address or the setting changes, so that a late answer cannot replace a
    // newer one.
    let isWanted = true;
    bridge.getMD5Hash(email).then(
      (digest) => isWanted && typeof digest === 'string' && setPicture({ email, digest }),
      () => undefined,
    );
    return () => {
      isWanted = false;
    };
  }, [email, showsPictures]);

  // Spreading splits by code point, so taking the first item cannot cut a surrogate pair in half.
  // A blank name falls back to the address.
  const initials = [...personInitials(displayName?.trim() || email?.trim() || '')];
  return (
    <span
      aria-hidden
      className={classNames('person-avatar', className)}
      style={{ width: size, height: size, fontSize: Math.max(8, Math.round(size * 0.4)) }}
    >
      {size < TWO_LETTERS_FROM ? initials.slice(0, 1) : initials}
      {showsPictures && picture?.email === email && (
        <img
          src={avatarPath(picture.digest, size * 2)}
          alt=""
          loading="lazy"
          onError={() => setPicture(null)}
        />
      )}
    </span>
  );
}

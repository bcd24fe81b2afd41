/*
 * Shows the licence notices of the application and of what it is built from, in a settings sheet.
 * Notices fetches one answer over the bridge and divides it into sections, leaving out those for
 * which the answer holds nothing. Components carry only the ids of their texts; the texts lie in
 * one map that is passed down to the entries, which look them up there. The long texts of
 * components and models wait inside a Collapsed until somebody opens it.
 */
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type {
  AcknowledgedComponent,
  AcknowledgementsResult,
} from '../../../../shared/bridge/applicationRecords.ts';
import { parseUrl } from '../../../../shared/config/urlUtils.ts';
import { bridge } from '../../../bridge/index.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { Card } from '../../kit/cards/index.ts';
import { ChevronRightIcon } from '../../kit/icons/index.ts';
import { ExternalTextLink } from '../../kit/texts/index.ts';
import {
  PreformattedText,
  SettingsButton,
  SettingsInput,
  SettingsSheet,
  type SettingsSheetProps,
  TitledSection,
} from '../shared/index.ts';

/**
 * Licence and notice texts by their id. The type is taken from the bridge's result, so it follows
 * any change made there.
 */
type LicenseTexts = AcknowledgementsResult['texts'];

/** The packages in whose name and licence every word of the query occurs. */
export function filterAcknowledgementPackages(
  packages: readonly AcknowledgedComponent[],
  query: string,
): AcknowledgedComponent[] {
  // An empty query splits into one empty word, which every text includes, so the full list stays.
  // A space typed at the end is harmless for the same reason. "MIT react" becomes "mit" and
  // "react" and finds the package react under MIT: the order of the words does not matter, nor
  // which of the two fields holds them.
  const words = query.toLowerCase().split(/\s+/);
  return packages.filter(({ name, license }) =>
    words.every((word) => `${name} ${license}`.toLowerCase().includes(word)),
  );
}

/** A package may name anything as its address. Only a web page is opened. */
export function safeExternalUrl(address: string | null | undefined): string | null {
  const url = parseUrl(address ?? '');
  // The whole protocol is compared, not the beginning of the text: "git+https:" equals neither of
  // the two and gives null. Callers get the parsed href and not the text as the package wrote it,
  // and they have to leave the link out on null.
  return url?.protocol === 'https:' || url?.protocol === 'http:' ? url.href : null;
}

/** Its content is drawn only once it is opened: all licence texts together are megabytes. */
function Collapsed({ summary, children }: { summary: ReactNode; children: ReactNode }) {
  // Follows the open state that the browser keeps for the details element. Closing takes the
  // children out of the page again, so texts that were read once do not pile up.
  const [isOpen, setOpen] = useState(false);
  return (
    <details className="group" onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary className="kit-focusable flex cursor-pointer list-none items-center gap-2 px-3 py-2 hover:bg-foreground/3">
        <ChevronRightIcon
          size={13}
          className="flex-none text-muted-foreground group-open:rotate-90 rtl:not-group-open:rotate-180"
        />
        {summary}
      </summary>
      {isOpen && <div className="flex flex-col gap-2 px-3 pt-1 pb-3">{children}</div>}
    </details>
  );
}

/**
 * The name is isolated and runs from left to right, so that an expression such as "(MIT OR
 * Apache-2.0)" keeps its brackets in place in a right-to-left interface.
 */
const License = ({ name }: { name: string }) => (
  <span className="kit-note ms-auto max-w-[45%] flex-none text-end">
    <bdi dir="ltr">{name}</bdi>
  </span>
);

function AcknowledgementEntry({
  component,
  texts = {},
}: {
  component: AcknowledgedComponent;
  texts: LicenseTexts;
}) {
  const { t } = useTranslation();
  const { name, version, license, textId, noticeTextIds = [] } = component;
  // Either address can turn out null. The paragraph of links appears if at least one is left, and
  // each link checks its own.
  const url = safeExternalUrl(component.url);
  const sourceUrl = safeExternalUrl(component.sourceUrl);
  // The licence text decides for the whole list: without a textId, or with one that the map lacks,
  // the list is empty and the line about the missing text is shown instead. The Set drops repeated
  // ids, which would draw a text twice under one React key: textId "a" with notices "b" and "a"
  // gives "a", "b". A notice whose text is missing is skipped while drawing.
  const textIds = textId && texts[textId] ? [...new Set([textId, ...noticeTextIds])] : [];
  const summary = (
    <>
      <bdi dir="ltr" className="truncate font-medium">
        {name}
      </bdi>
      <code className="kit-note flex-none text-[11px]">{version}</code>
      <License name={license} />
    </>
  );
  return (
    <Collapsed summary={summary}>
      {(url || sourceUrl) && (
        <p className="flex flex-wrap gap-x-4 *:truncate">
          {url && <ExternalTextLink url={url}>{url}</ExternalTextLink>}
          {sourceUrl && (
            <ExternalTextLink url={sourceUrl}>
              {t('settingsPage.general.about.acknowledgements.sourceCode')}
            </ExternalTextLink>
          )}
        </p>
      )}
      {textIds.map((id) => texts[id] && <PreformattedText key={id} text={texts[id]} />)}
      {textIds.length === 0 && (
        <p className="kit-note">
          {t('settingsPage.general.about.acknowledgements.noLicenseText', { license })}
        </p>
      )}
    </Collapsed>
  );
}

/**
 * The key joins name and version, because the name alone would clash where a list holds two
 * versions of one package.
 */
const Entries = ({
  components,
  texts,
}: {
  components: readonly AcknowledgedComponent[];
  texts: LicenseTexts;
}) => (
  <Card divided>
    {components.map((component) => (
      <AcknowledgementEntry
        key={`${component.name}@${component.version}`}
        component={component}
        texts={texts}
      />
    ))}
  </Card>
);

function Packages({ packages, texts }: { packages: readonly AcknowledgedComponent[]; texts: LicenseTexts }) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  // Worked out from the query at each render and not kept in state, so the list cannot fall behind
  // the input.
  const matches = filterAcknowledgementPackages(packages, query);
  const search = t('settingsPage.general.about.acknowledgements.search');
  return (
    <TitledSection title={t('settingsPage.general.about.acknowledgements.sections.packages')}>
      <SettingsInput
        dir="auto"
        aria-label={search}
        placeholder={search}
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      {matches.length > 0 ? (
        <Entries components={matches} texts={texts} />
      ) : (
        <p className="kit-note">{t('settingsPage.general.about.acknowledgements.noResults')}</p>
      )}
    </TitledSection>
  );
}

/**
 * Takes the models part of the answer as its props. The rows are the short list, and text is the
 * full notice behind the last, collapsible line. A row without a licence gets a translated wording
 * in its place.
 */
function Models({ rows, text }: NonNullable<AcknowledgementsResult['models']>) {
  const { t } = useTranslation();
  return (
    <TitledSection title={t('settingsPage.general.about.acknowledgements.sections.models')}>
      <p className="kit-note">{t('settingsPage.general.about.acknowledgements.modelsNote')}</p>
      <Card divided>
        {rows.map(({ model, authors, license }) => (
          <div key={model} className="flex items-baseline gap-2 px-3 py-2">
            <bdi className="font-medium">{model}</bdi>
            <bdi className="kit-note">{authors}</bdi>
            <License name={license ?? t('settingsPage.general.about.acknowledgements.modelCardLicense')} />
          </div>
        ))}
        <Collapsed summary={t('settingsPage.general.about.acknowledgements.fullNotice')}>
          <PreformattedText text={text} />
        </Collapsed>
      </Card>
    </TitledSection>
  );
}

function Notices() {
  const { t } = useTranslation();
  const { answer, isSettled } = useServiceAnswer(bridge.getAcknowledgements);
  // Without this wait the note that nothing is available would show while the answer is still on
  // its way.
  if (!isSettled) return null;
  // Covers both an answer that says it has nothing and a request that ended without an answer.
  if (!answer?.available)
    return <p className="kit-note">{t('settingsPage.general.about.acknowledgements.unavailable')}</p>;
  const { license, models, bundled = [], packages, texts, chromiumLicenseAvailable } = answer;
  return (
    <div className="flex flex-col gap-6">
      {license && (
        <TitledSection title={t('settingsPage.general.about.acknowledgements.sections.license')}>
          <PreformattedText text={license} />
        </TitledSection>
      )}
      {models && models.rows.length > 0 && <Models {...models} />}
      {bundled.length > 0 && (
        <TitledSection title={t('settingsPage.general.about.acknowledgements.sections.bundled')}>
          <Entries components={bundled} texts={texts} />
        </TitledSection>
      )}
      {packages && <Packages packages={packages} texts={texts} />}
      {chromiumLicenseAvailable && (
        <TitledSection title={t('settingsPage.general.about.acknowledgements.sections.chromium')}>
          <p className="kit-note">{t('settingsPage.general.about.acknowledgements.chromiumDescription')}</p>
          <SettingsButton className="self-start" onClick={() => bridge.openChromiumLicenses()}>
            {t('settingsPage.general.about.acknowledgements.chromiumOpen')}
          </SettingsButton>
        </TitledSection>
      )}
    </div>
  );
}

/**
 * The caller owns the open state. The height is fixed, so the sheet does not jump when a search
 * shortens the list of packages.
 */
export function AcknowledgementsDialog(sheet: Pick<SettingsSheetProps, 'open' | 'onOpenChange'>) {
  const { t } = useTranslation();
  return (
    <SettingsSheet
      {...sheet}
      width={680}
      className="h-[85vh]"
      title={t('settingsPage.general.about.acknowledgements.title')}
      description={t('settingsPage.general.about.acknowledgements.description')}
    >
      <Notices />
    </SettingsSheet>
  );
}

import { useTranslation } from 'react-i18next';
import { useDictionaryPage } from '../../../dictionary/useDictionaryPage.ts';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../kit/controls/index.ts';
import { PAGE_COLUMN, PageHeader } from '../../kit/page/index.ts';
import { SnippetsPanel } from './SnippetsPanel.tsx';
import { WordsPanel } from './WordsPanel.tsx';

const COLUMN = `${PAGE_COLUMN} px-8 lg:px-14`;
const TAB = 'kit-scroll @container mt-0 min-h-0 flex-1 [scrollbar-gutter:stable]';
const TAB_BODY = `${COLUMN} flex flex-col gap-3 pt-1 pb-12`;

export function DictionaryView() {
  const { t } = useTranslation();
  const page = useDictionaryPage();
  return (
    <Tabs defaultValue="dictionary" className="flex h-full flex-col text-[13px]/[19px]">
      <div className="kit-scroll flex-none [scrollbar-gutter:stable]">
        <PageHeader
          className={`${COLUMN} flex-wrap gap-y-3 pt-11 pb-5`}
          title={t('sidebar.dictionary')}
          actions={
            <TabsList>
              <TabsTrigger value="dictionary">{t('dictionary.tabDictionary')}</TabsTrigger>
              <TabsTrigger value="snippets">{t('dictionary.tabSnippets')}</TabsTrigger>
            </TabsList>
          }
        />
      </div>
      <TabsContent value="dictionary" tabIndex={-1} className={TAB}>
        <div className={TAB_BODY}>
          <WordsPanel page={page} />
        </div>
      </TabsContent>
      <TabsContent value="snippets" tabIndex={-1} className={TAB}>
        <div className={TAB_BODY}>
          <SnippetsPanel />
        </div>
      </TabsContent>
    </Tabs>
  );
}

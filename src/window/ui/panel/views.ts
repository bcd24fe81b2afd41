// Everything that the control panel can show. Each part is loaded when it is first needed.
import { type ComponentType, createElement } from 'react';
import { type ControlPanelView, usePanelStore } from '../../panel/panelNavigation.ts';
import {
  BarChartIcon,
  BookIcon,
  ChatIcon,
  HomeIcon,
  type Icon,
  IntegrationsIcon,
  NotebookIcon,
  UploadIcon,
  UsersIcon,
} from '../kit/icons/index.ts';
import { TypedEarly } from '../kit/keys/TypedEarly.tsx';
import { lazyPart } from '../kit/lazyPart.tsx';
import { HomePage } from './home/HomePage.tsx';

interface PanelView {
  /** The key of its name. */
  label: string;
  icon: Icon;
  /** It finds its way to other views through `panelNavigation`. */
  page: ComponentType;
}

/** In the order of the sidebar. */
export const PANEL_VIEWS: Readonly<Record<ControlPanelView, PanelView>> = {
  home: { label: 'sidebar.home', icon: HomeIcon, page: HomePage },
  insights: {
    label: 'sidebar.insights',
    icon: BarChartIcon,
    page: lazyPart(() => import('./insights/InsightsView.tsx'), 'InsightsView'),
  },
  chat: {
    label: 'sidebar.chat',
    icon: ChatIcon,
    page: lazyPart(
      () => import('../chat/ChatView.tsx'),
      'ChatView',
      createElement(TypedEarly, { label: 'sidebar.chat' }),
    ),
  },
  'personal-notes': {
    label: 'sidebar.notes',
    icon: NotebookIcon,
    page: lazyPart(() => import('../notes/PersonalNotesView.tsx'), 'PersonalNotesView'),
  },
  upload: {
    label: 'sidebar.upload',
    icon: UploadIcon,
    page: lazyPart(() => import('../views/upload/UploadAudioView.tsx'), 'UploadAudioView'),
  },
  dictionary: {
    label: 'sidebar.dictionary',
    icon: BookIcon,
    page: lazyPart(() => import('../views/dictionary/DictionaryView.tsx'), 'DictionaryView'),
  },
  voices: {
    label: 'sidebar.voices',
    icon: UsersIcon,
    page: lazyPart(() => import('../views/voices/VoicesView.tsx'), 'VoicesView'),
  },
  integrations: {
    label: 'sidebar.integrations',
    icon: IntegrationsIcon,
    page: lazyPart(() => import('../views/integrations/IntegrationsView.tsx'), 'IntegrationsView'),
  },
};

export const SettingsDialog = lazyPart(() => import('../settings/SettingsModal.tsx'), 'SettingsModal');

function EarlySearch() {
  const isOpen = usePanelStore(({ commandSearchOpen }) => commandSearchOpen);
  return isOpen && createElement(TypedEarly, { label: 'commandSearch.title' });
}

/** What lives over every view for as long as the panel does: controllers, hosts of dialogs, notices. */
export const PANEL_COMPANIONS: Readonly<Record<string, ComponentType>> = {
  search: lazyPart(() => import('./search/CommandSearch.tsx'), 'CommandSearch', createElement(EarlySearch)),
  notices: lazyPart(() => import('./PanelNotices.tsx'), 'PanelNotices'),
  meeting: lazyPart(
    () => import('../meeting/recording/MeetingRecordingController.tsx'),
    'MeetingRecordingController',
  ),
  noteWork: lazyPart(() => import('./NoteWorkHost.tsx'), 'NoteWorkHost'),
};

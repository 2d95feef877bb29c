/*
 * Lays out the kit's icons, system glyphs, tab colours and size variants for comparison. Most of
 * it is generated from the exported lists, so new entries appear by themselves.
 */
import { TAB_COLORS } from '#core-model/appearance/appearance'
import { OS_IDS } from '#core-model/hosts/os-catalogue'
import { BrandMark } from '../kit/display/BrandMark.tsx'
import { HostGlyph } from '../kit/display/HostGlyph.tsx'
import * as icons from '../kit/icons.tsx'
import { OsIcon } from '../kit/display/OsIcon.tsx'
import { TabColorEdge, TabColorMark } from '../kit/display/TabColor.tsx'
import { Specimen, Specimens } from './Specimen.tsx'

/**
 * Takes out the exports that cannot be drawn as a bare icon; DeviceIcon needs a kind and is drawn
 * separately. The rest is rendered without props, so a new export that is no such component must
 * be named here too.
 */
const { DeviceIcon, icon: _factory, Line: _frame, ...ICONS } = icons

export function MarksPage() {
  // The leading undefined shows the glyph of a host whose system is not known, and its key falls
  // back to "unknown". StarIcon comes twice, plain among the icons and filled at the end.
  return (
    <Specimens>
      <Specimen title="Icons">
        {Object.entries(ICONS).map(([name, Icon]) => (
          <span key={name} title={name} className="grid size-control place-content-center">
            <Icon />
          </span>
        ))}
      </Specimen>
      <Specimen title="Systems">
        {[undefined, ...OS_IDS].map((osId) => (
          <HostGlyph key={osId ?? 'unknown'} host={{ osId }} />
        ))}
      </Specimen>
      <Specimen title="Tab colours">
        {TAB_COLORS.map((color) => (
          <span key={color} className="relative grid size-control place-content-center">
            <TabColorEdge color={color} />
            <TabColorMark color={color} />
          </span>
        ))}
      </Specimen>
      <Specimen title="Sizes and kinds">
        <BrandMark />
        <BrandMark small />
        {(['lg', 'md', 'sm', 'xs'] as const).map((size) => (
          <OsIcon key={size} icon="debian" label="Debian" size={size} />
        ))}
        {['phone', 'tablet', 'laptop', 'desktop'].map((kind) => (
          <DeviceIcon key={kind} kind={kind} />
        ))}
        <icons.StarIcon filled />
      </Specimen>
    </Specimens>
  )
}

// The order in which Office's file formats want the elements below each other. "!" must be there, and "|" parts names that
// share a place. Office calls a file damaged in which they stand otherwise, while other programs open it.
export const ORDER: Partial<Record<string, string>> = {
  "w:pPr":
    "pStyle keepNext keepLines pageBreakBefore framePr widowControl numPr suppressLineNumbers pBdr shd tabs suppressAutoHyphens kinsoku wordWrap overflowPunct topLinePunct autoSpaceDE autoSpaceDN bidi adjustRightInd snapToGrid spacing ind contextualSpacing mirrorIndents suppressOverlap jc textDirection textAlignment textboxTightWrap outlineLvl divId cnfStyle rPr sectPr pPrChange",
  "w:tblPr":
    "tblStyle tblpPr tblOverlap bidiVisual tblStyleRowBandSize tblStyleColBandSize tblW jc tblCellSpacing tblInd tblBorders shd tblLayout tblCellMar tblLook tblCaption tblDescription tblPrChange",
  "w:tcPr":
    "cnfStyle tcW gridSpan hMerge vMerge tcBorders shd noWrap tcMar textDirection tcFitText vAlign hideMark headers cellIns|cellDel|cellMerge tcPrChange",
  "w:tcBorders": "top start|left bottom end|right insideH insideV tl2br tr2bl",
  "w:tblBorders": "top start|left bottom end|right insideH insideV",
  "w:pBdr": "top left bottom right between bar",
  "w:tbl": "tblPr! tblGrid! tr|sdt",
  "w:tr": "tblPrEx trPr tc|sdt",
  "w:tc": "tcPr sdt|p|tbl|altChunk",
  "w:p": "pPr smartTag|sdt|dir|bdo|r|fldSimple|hyperlink|subDoc",
  "w:r":
    "rPr br|t|contentPart|delText|instrText|delInstrText|noBreakHyphen|softHyphen|dayShort|monthShort|yearShort|dayLong|monthLong|yearLong|annotationRef|footnoteRef|endnoteRef|separator|continuationSeparator|sym|pgNum|cr|tab|object|pict|fldChar|ruby|footnoteReference|endnoteReference|drawing|ptab|lastRenderedPageBreak",
  "w:sdt": "sdtPr sdtEndPr sdtContent",
  "w:sectPr":
    "headerReference|footerReference footnotePr endnotePr type pgSz pgMar paperSrc pgBorders lnNumType pgNumType cols formProt vAlign noEndnote titlePg textDirection bidi rtlGutter docGrid printerSettings sectPrChange",
  "w:style":
    "name aliases basedOn next link autoRedefine hidden uiPriority semiHidden unhideWhenUsed qFormat locked personal personalCompose personalReply rsid pPr rPr tblPr trPr tcPr tblStylePr",
  "w:lvl": "start numFmt lvlRestart pStyle isLgl suff lvlText lvlPicBulletId legacy lvlJc pPr rPr",
  "w:abstractNum": "nsid multiLevelType tmpl name styleLink numStyleLink lvl",
  "w:numbering": "numPicBullet abstractNum num numIdMacAtCleanup",
  "wp:anchor":
    "simplePos! positionH! positionV! extent! effectExtent wrapNone|wrapSquare|wrapTight|wrapThrough|wrapTopAndBottom docPr! cNvGraphicFramePr graphic!",
  "wp:inline": "extent! effectExtent docPr! cNvGraphicFramePr graphic!",
  "pic:pic": "nvPicPr! blipFill! spPr!",
  "a:pPr":
    "lnSpc spcBef spcAft buClrTx|buClr buSzTx|buSzPct|buSzPts buFontTx|buFont buNone|buAutoNum|buChar|buBlip tabLst defRPr extLst",
  "a:rPr":
    "ln noFill|solidFill|gradFill|blipFill|pattFill|grpFill effectLst|effectDag highlight uLnTx|uLn uFillTx|uFill latin ea cs sym hlinkClick hlinkMouseOver rtl extLst",
  "a:p": "pPr r|br|fld endParaRPr",
  "a:ln": "noFill|solidFill|gradFill|pattFill prstDash|custDash round|bevel|miter headEnd tailEnd extLst",
  "a:tbl": "tblPr tblGrid! tr",
  "a:tcPr":
    "lnL lnR lnT lnB lnTlToBr lnBlToTr cell3D noFill|solidFill|gradFill|blipFill|pattFill|grpFill headers extLst",
  "p:sp": "nvSpPr! spPr! style txBody extLst",
  "p:spPr":
    "xfrm custGeom|prstGeom noFill|solidFill|gradFill|blipFill|pattFill|grpFill ln effectLst|effectDag scene3d sp3d extLst",
  "p:pic": "nvPicPr! blipFill! spPr! style extLst",
  "p:graphicFrame": "nvGraphicFramePr! xfrm! graphic! extLst",
  "p:sld": "cSld! clrMapOvr transition timing extLst",
  "p:presentation":
    "sldMasterIdLst notesMasterIdLst handoutMasterIdLst sldIdLst sldSz notesSz! smartTags embeddedFontLst custShowLst photoAlbum custDataLst kinsoku defaultTextStyle modifyVerifier extLst",
  "c:chartSpace":
    "date1904 lang roundedCorners style clrMapOvr pivotSource protection chart! spPr txPr externalData printSettings userShapes extLst",
  "c:chart":
    "title autoTitleDeleted pivotFmts view3D floor sideWall backWall plotArea legend plotVisOnly dispBlanksAs showDLblsOverMax extLst",
  "c:barChart": "barDir! grouping varyColors ser dLbls gapWidth overlap serLines axId! extLst",
  "c:lineChart": "grouping! varyColors ser dLbls dropLines hiLowLines upDownBars marker smooth axId! extLst",
  "c:pieChart": "varyColors ser dLbls firstSliceAng extLst",
  "c:catAx":
    "axId! scaling! delete axPos! majorGridlines minorGridlines title numFmt majorTickMark minorTickMark tickLblPos spPr txPr crossAx! crosses|crossesAt auto lblAlgn lblOffset tickLblSkip tickMarkSkip noMultiLvlLbl extLst",
  "c:valAx":
    "axId! scaling! delete axPos! majorGridlines minorGridlines title numFmt majorTickMark minorTickMark tickLblPos spPr txPr crossAx! crosses|crossesAt crossBetween majorUnit minorUnit dispUnits extLst",
  "c:dLbls":
    "dLbl delete|numFmt|spPr|txPr|dLblPos|showLegendKey|showVal|showCatName|showSerName|showPercent|showBubbleSize|separator|showLeaderLines|leaderLines extLst",
  "c:legend": "legendPos legendEntry layout overlay spPr txPr extLst",
  "x:worksheet":
    "sheetPr dimension sheetViews sheetFormatPr cols sheetData! sheetCalcPr sheetProtection protectedRanges scenarios autoFilter sortState dataConsolidate customSheetViews mergeCells phoneticPr conditionalFormatting dataValidations hyperlinks printOptions pageMargins pageSetup headerFooter rowBreaks colBreaks customProperties cellWatches ignoredErrors smartTags drawing legacyDrawing legacyDrawingHF drawingHF picture oleObjects controls webPublishItems tableParts extLst",
  "x:workbook":
    "fileVersion fileSharing workbookPr workbookProtection bookViews sheets! functionGroups externalReferences definedNames calcPr oleSize customWorkbookViews pivotCaches smartTagPr smartTagTypes webPublishing fileRecoveryPr webPublishObjects extLst",
  "x:styleSheet": "numFmts fonts fills borders cellStyleXfs cellXfs cellStyles dxfs tableStyles colors extLst",
  "x:table": "autoFilter sortState tableColumns! tableStyleInfo extLst",
  "x:tableColumn": "calculatedColumnFormula totalsRowFormula xmlColumnPr extLst",
  "x:c": "f v is extLst",
  "x:cfRule": "formula colorScale dataBar iconSet extLst",
  "x:dxf": "font numFmt fill alignment border protection extLst",
  "x:pivotTableDefinition":
    "location! pivotFields rowFields rowItems colFields colItems pageFields dataFields formats conditionalFormats chartFormats pivotHierarchies pivotTableStyleInfo filters rowHierarchiesUsage colHierarchiesUsage extLst",
  "xdr:twoCellAnchor": "from! to! sp|grpSp|graphicFrame|cxnSp|pic|contentPart clientData!",
  "c:ser":
    "idx! order! tx spPr invertIfNegative|marker|explosion pictureOptions dPt dLbls trendline errBars cat|xVal val|yVal shape|smooth|bubbleSize bubble3D extLst",
};

#include "GUI/Qt/GUI_Main.h"
#include "TobalLib/Platform/Platform.h"

#include <QAction>
#include <QFileDialog>
#include <QFileInfo>
#include <QMessageBox>
#include <QSaveFile>

#include <algorithm>
#include <filesystem>

namespace
{
namespace fs = std::filesystem;

/// Whether one of the files is the target, or a folder that the target lies in.
bool Target_Is_In(const fs::path& Target, const std::vector<Text_String>& Files)
{
    const auto Is_Target = [&Files](const fs::path& Path) {
        return std::ranges::any_of(Files, [&Path](const Text_String& File) {
            std::error_code Error;
            return fs::equivalent(Path, Platform::Native_Name(File), Error);
        });
    };
    for (fs::path Path = Target; Path != Path.parent_path(); Path = Path.parent_path())
        if (Is_Target(Path))
            return true;
    return false;
}

std::string Line_Ends_Windows(const std::string& Text)
{
    std::string Result;
    Result.reserve(Text.size() + Text.size() / 16);
    for (const char Char : Text)
    {
        if (Char == '\n')
            Result += '\r';
        Result += Char;
    }
    return Result;
}

/// The reason of the failure, if any; the old file then stays as it was.
QString File_Save(const QString& Name, const std::string& Content)
{
    QSaveFile File(Name);
    if (!File.open(QIODevice::WriteOnly | QIODevice::Unbuffered))
        return File.errorString();
    // A full disk takes a part of the bytes without complaint: only the next write tells the reason.
    for (QByteArrayView Rest(Content); !Rest.isEmpty();)
    {
        const qint64 Written = File.write(Rest.data(), Rest.size());
        if (Written <= 0)
            return File.errorString();
        Rest = Rest.sliced(Written);
    }
    return File.commit() ? QString() : File.errorString();
}
}

/// Why the file can't take a report, if it may be part of the analysis: the user's recordings are never written to.
QString GUI_Main::Refusal_Text(const QString& Name) const
{
    std::error_code Error;
    const fs::path Target = fs::canonical(QFile::encodeName(Name).toStdString(), Error);
    if (Error)
        return {}; // a new file

    // After an aborted opening the rest is still being read, and any file may hold the media of one that comes.
    if (Is_Reading())
        return tr("Files are still being analysed, and this may be one of them. Please choose another name.");
    if (Target_Is_In(Target, Core->Files_Read()))
        return tr("This is one of the analysed files, and Vorlisk never writes to those. Please choose another name.");
    return {};
}

/// Empty when the dialog was cancelled.
QString GUI_Main::Export_Name_Ask(QFileDialog& Dialog, const QString& Ending)
{
    while (Dialog.exec() == QDialog::Accepted)
    {
        QString Name = Dialog.selectedFiles().value(0);
        if (!Name.endsWith(Ending, Qt::CaseInsensitive))
            Name += Ending;
        QString Refusal = Refusal_Text(Name);
        if (Refusal.isEmpty() && QFileInfo(Name).isFile())
        {
            if (!Replace_Ask(Name))
                continue;
            Refusal = Refusal_Text(Name); // it may have been dropped on the window meanwhile
        }
        if (Refusal.isEmpty())
            return Name;
        Failure_Tell(Name, Refusal);
    }
    return {};
}

/// A message cuts off on the right what doesn't fit, and there two tapes often differ.
QString GUI_Main::Name_Shown(const QString& Name) const
{
    constexpr int Width = 450; // fits on any screen, also where the line can't break
    return fontMetrics().elidedText(Name, Qt::ElideMiddle, Width);
}

bool GUI_Main::Replace_Ask(const QString& Name)
{
    return QMessageBox::question(this, tr("Vorlisk"),
               tr("This file exists already. Shall the report replace it?\n%1").arg(Name_Shown(Name)),
               QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
}

void GUI_Main::Failure_Tell(const QString& Name, const QString& Reason)
{
    QString Text = tr("The report was not saved to\n%1\n\n%2").arg(Name, Reason);
    Text.replace(Name, Name_Shown(Name)); // some reasons name it too
    QMessageBox::warning(this, tr("Vorlisk"), Text);
}

/// An empty report would read as if there were no faults.
bool GUI_Main::Report_Refuse()
{
    if (Core->List().Files_Count())
        return false;
    QMessageBox::warning(this, tr("Vorlisk"),
        Is_Reading()
            ? tr("There is nothing to report yet: %1 are done, the rest is still being read.").arg(Read_Count_Text())
            : tr("There is nothing to report: no files are open."));
    return true;
}

void GUI_Main::Report_Export(const View_Export& Export, bool Is_Technical)
{
    if (Report_Refuse())
        return;
    const QString Ending = QString(".") + Export.Suffix;
    const QString Filter = Ending == ".xml" ? tr("XML file (*.xml)") : tr("Text file (*.txt)");
    QFileDialog Dialog(this, tr(Export.Caption), QString(), Filter);
    Dialog.setAcceptMode(QFileDialog::AcceptSave);
    Dialog.setFileMode(QFileDialog::AnyFile);
    // The dialog would look for the file before the ending is added, so the question is asked here.
    Dialog.setOption(QFileDialog::DontConfirmOverwrite);
    for (;;)
    {
        const QString Name = Export_Name_Ask(Dialog, Ending);
        if (Name.isEmpty() || Report_Refuse()) // other files may have been dropped on the window meanwhile
            return;
        const QString Lacking = Is_Reading() ? Read_Count_Text() : QString();
        const QString Failure =
            File_Save(Name, Is_Technical ? Raw_Report(Export.Report) : Line_Ends_Windows(Export.Report(*Core)));
        if (!Failure.isEmpty())
        {
            Failure_Tell(Name, Failure);
            continue;
        }
        if (!Lacking.isEmpty())
            QMessageBox::information(this, tr("Vorlisk"),
                tr("The report was saved, but it tells of %1 only: the rest is still being read.").arg(Lacking));
        return;
    }
}

/// The library's own report with the raw names of its fields, whatever the option says.
std::string GUI_Main::Raw_Report(Report_Function Report)
{
    Core->List().Setting_Apply(u"Language", u"raw");
    std::string Text = Report(*Core);
    Kerulo_Language_Apply();
    return Text;
}

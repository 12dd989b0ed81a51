/// Writes values as compact JSON text straight into a send buffer. Each text ends with one NUL byte.
#pragma once

#include "display_and_text.h"
#include "services/service_ref.h"
#include "view_data.h"
#include "json/json_text.h"

#include <llvm/ADT/SmallVector.h>

namespace vorta::View
{

using DisplayRef = ServiceRef<IDisplayService>;

/// How a client wants to see values. The language belongs to whoever keeps it.
struct Presentation
{
    int unitSystem;
    llvm::StringRef language;
};

class JsonWriter final : public IDataSet
{
public:
    JsonWriter(ISendBuffer& buffer, Presentation presentation, const DisplayRef& display)
        : out_(buffer), presentation_(presentation), display_(display)
    {}

    /// Sets how the next texts show their values.
    void setPresentation(Presentation presentation) { presentation_ = presentation; }

    /// Ends the text that was written, if any, and begins the next one. With `revert` the unfinished text is dropped
    /// instead; complete ones stay.
    void newStream(bool revert);
    /// To be called after a getter: the validator belongs to it, and may be gone.
    void forgetValidator() { validator_ = nullptr; }
    /// Returns whether the writer stands behind a key in an object.
    bool awaitsValue() const;

    IDataSet& setValidator(IValidate& validator) override;
    IDataSet& node() override;
    IDataSet& endNode() override;
    IDataSet& array() override;
    IDataSet& endArray() override;
    IDataSet& key(llvm::StringRef name) override;
    IDataSet& value(Value value) override;
    IDataSet& unitDatapoint(double value, llvm::StringRef unitId) override;
    IDataSet& text(llvm::StringRef nameSpace, llvm::StringRef id) override;
    IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id) override;
    IDataSet& formatText(llvm::StringRef text) override;
    IDataSet& formattedText(llvm::StringRef nameSpace, llvm::StringRef id,
                            ITextArgumentProvider& arguments) override;
    IDataSet& formatText(llvm::StringRef text, ITextArgumentProvider& arguments) override;
    IDataSet& utcDateTime(unsigned long seconds, unsigned long nanoseconds, short offsetMinutes) override;
    IDataSet& dateTime(unsigned long seconds, unsigned long nanoseconds, DateTimeType type) override;

private:
    struct Level
    {
        unsigned items; ///< keys count too, so it is odd between a key and its value
        bool isArray;
    };

    void separate_();
    void valueWritten_();
    IDataSet& begin_(char bracket, bool isArray);
    IDataSet& end_(char bracket);
    void writeScalar_(const Value& value);
    void writeDouble_(double value);

    XpIfl::Pointer<ITextService> getTextService_();
    template <class Call>
    IDataSet& writeText_(long failure, llvm::StringRef failing, Call&& call);
    IDataSet& format_(llvm::StringRef text, ITextArgumentProvider* arguments);
    IDataSet& lookUpAndFormat_(llvm::StringRef nameSpace, llvm::StringRef id,
                               ITextArgumentProvider* arguments);

    SendBufferWrapper out_;
    llvm::SmallVector<Level, 32> levels_;
    bool textOpen_ = false; ///< something was written since the last NUL
    Presentation presentation_;
    const DisplayRef& display_;
    IValidate* validator_ = nullptr;
    XpIfl::Pointer<ITextService> textService_;
};

} // namespace vorta::View
